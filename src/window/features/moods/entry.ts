import { SmilePlus, Smile } from 'lucide-react'
import { registerCommands } from '#core/registry/commands.ts'
import { openOverlay, overlays } from '#core/registry/overlays.ts'
import { mainViews } from '#core/registry/views.ts'
import { navigationController } from '#core/workspace/index.ts'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    'mood-picker': object
  }
}
declare module '#core/registry/window-events.ts' {
  interface WindowEvents {
    'open-mood-picker': undefined
  }
}
declare module '#core/workspace/workspace-state.ts' {
  interface Views {
    'mood-history': true
  }
}

overlays.add({ id: 'mood-picker', load: () => import('./mood-picker.tsx') })
mainViews.add({ id: 'mood-history', title: 'Mood History', load: () => import('./mood-history.tsx') })

registerCommands([
  {
    id: 'log-mood',
    title: 'Log Mood',
    description: "Track how you're feeling",
    icon: SmilePlus,
    category: 'file',
    event: 'open-mood-picker',
    run: () => openOverlay('mood-picker'),
  },
  {
    id: 'mood-history',
    title: 'Mood History',
    description: 'View mood trends and history',
    icon: Smile,
    category: 'view',
    run: () => navigationController.setCurrentView('mood-history'),
  },
])
