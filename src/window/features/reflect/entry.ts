import { Sparkles } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { dashboardLenses } from '#core/registry/views.ts'
import { appStore, dashboardController, navigationController } from '#core/workspace/index.ts'

dashboardLenses.add({
  id: 'reflect',
  title: 'Reflect',
  icon: Sparkles,
  hasNoTab: true,
  load: () => import('./reflect-lens.tsx'),
})

registerCommand({
  id: 'view-reflection',
  title: 'Reflect',
  icon: Sparkles,
  menu: {
    label: 'Reflect',
    action: 'reflect',
    useIsActive: () =>
      appStore((state) => state.currentView === 'files' && !state.activeTabId && state.dashboardLens === 'reflect'),
  },
  run() {
    navigationController.showDashboard()
    dashboardController.setLens('reflect')
  },
})
