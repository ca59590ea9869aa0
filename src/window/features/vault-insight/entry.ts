import { Telescope } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { mainViews } from '#core/registry/views.ts'
import { navigationController } from '#core/workspace/index.ts'

declare module '#core/workspace/workspace-state.ts' {
  interface Views {
    insight: true
  }
}

mainViews.add({ id: 'insight', title: 'Vault Insight', load: () => import('./vault-insight.tsx') })

registerCommand({
  id: 'view-insight',
  title: 'Vault Insight',
  description: 'See patterns and connections across your vault',
  icon: Telescope,
  category: 'view',
  run: () => navigationController.setCurrentView('insight'),
})
