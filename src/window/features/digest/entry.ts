import { CalendarRange } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { mainViews } from '#core/registry/views.ts'
import { navigationController } from '#core/workspace/index.ts'

declare module '#core/workspace/workspace-state.ts' {
  interface Views {
    digest: true
  }
}

mainViews.add({ id: 'digest', title: 'Weekly Digest', load: () => import('./weekly-digest.tsx') })

registerCommand({
  id: 'view-digest',
  title: 'Weekly Digest',
  description: 'View your weekly insights and activity',
  icon: CalendarRange,
  category: 'view',
  run: () => navigationController.setCurrentView('digest'),
})
