import { Waypoints } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { mainViews } from '#core/registry/views.ts'
import { appStore, navigationController } from '#core/workspace/index.ts'

declare module '#core/workspace/workspace-state.ts' {
  interface Views {
    'visual-maps': true
  }
}

mainViews.add({ id: 'visual-maps', title: 'Visual Maps', load: () => import('./visual-maps.tsx') })

registerCommand({
  id: 'view-visual-maps',
  title: 'Visual Maps',
  description: 'Knowledge graph and activity heatmap',
  icon: Waypoints,
  category: 'view',
  menu: {
    label: 'Visual Maps',
    pulse: 'visual-maps',
    useIsActive: () => appStore((state) => state.currentView === 'visual-maps'),
  },
  run: () => navigationController.setCurrentView('visual-maps'),
})
