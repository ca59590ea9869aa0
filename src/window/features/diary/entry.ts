import { BookOpen } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { mainViews } from '#core/registry/views.ts'
import { appStore, navigationController } from '#core/workspace/index.ts'

declare module '#core/workspace/workspace-state.ts' {
  interface Views {
    diary: true
  }
}

mainViews.add({ id: 'diary', title: 'Diary', load: () => import('./diary.tsx') })

registerCommand({
  id: 'view-diary',
  title: 'Diary',
  description: 'Browse daily notes with a calendar view',
  icon: BookOpen,
  category: 'view',
  shortcut: 'shortcuts.diary',
  menu: {
    label: 'Diary',
    action: 'diary',
    useIsActive: () => appStore((state) => state.currentView === 'diary'),
  },
  run(from) {
    const isShown = appStore.getState().currentView === 'diary'
    // The command palette only opens the diary, so there a second call must not close it.
    if (isShown && from !== 'palette') navigationController.returnToPrevious()
    else navigationController.setCurrentView('diary')
  },
})
