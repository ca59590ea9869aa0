import { ListTodo, SquareCheckBig } from 'lucide-react'
import { registerCommands } from '#core/registry/commands.ts'
import { closeOverlay, openOverlay, overlays } from '#core/registry/overlays.ts'
import { mainViews, rightBarPanels, windowPages } from '#core/registry/views.ts'
import { appStore, navigationController } from '#core/workspace/index.ts'
import type { NoteDatePickerProps } from './pickers/note-date-picker.tsx'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    'task-capture': { initialText?: string; captureSource?: string }
    'note-date': Omit<NoteDatePickerProps, 'onClose'>
  }
}
declare module '#core/registry/window-events.ts' {
  interface WindowEvents {
    'yorv:open-task-quick-capture': undefined
  }
}

async function loadUnsaved(place: 'page' | 'right-bar' | 'dialog'): Promise<void> {
  const { loadUnsavedTask } = await import('./quick-add/unsaved-tasks.ts')
  await loadUnsavedTask(place)
}

mainViews.add({
  id: 'tasks',
  title: 'Tasks',
  async load() {
    const [view] = await Promise.all([import('./index-page/task-index.tsx'), loadUnsaved('page')])
    return view
  },
})
rightBarPanels.add({
  id: 'tasks',
  async load() {
    const [view] = await Promise.all([import('./list/right-bar-tasks.tsx'), loadUnsaved('right-bar')])
    return view
  },
})
overlays.add({
  id: 'task-capture',
  async load() {
    const [view] = await Promise.all([import('./capture/task-quick-capture-modal.tsx'), loadUnsaved('dialog')])
    return view
  },
})
overlays.add({ id: 'note-date', load: () => import('./pickers/note-date-picker.tsx') })
windowPages.add({ id: 'task-quick-capture', load: () => import('./capture/task-quick-capture-window.tsx') })

function capture() {
  closeOverlay('quick-capture')
  openOverlay('task-capture')
}

registerCommands([
  {
    id: 'new-task',
    title: 'New Task',
    description: 'Capture a to-do',
    icon: SquareCheckBig,
    keywords: ['todo', 'to-do', 'action item', 'reminder'],
    category: 'file',
    shortcut: 'shortcuts.taskQuickCapture',
    event: 'yorv:open-task-quick-capture',
    leadsBack: true,
    run: capture,
  },
  // A second shortcut for the same command, since other programs may use the first one.
  { id: 'capture-task', title: 'Task Quick Capture', shortcut: 'shortcuts.tasks', leadsBack: true, run: capture },
  {
    id: 'view-tasks',
    title: 'Tasks',
    icon: ListTodo,
    menu: { label: 'Tasks', action: 'tasks', useIsActive: () => appStore((state) => state.currentView === 'tasks') },
    run() {
      if (appStore.getState().currentView === 'tasks') navigationController.returnToPrevious()
      else navigationController.setCurrentView('tasks')
    },
  },
])
