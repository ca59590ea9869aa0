import { useMemo } from 'react'
import { useStore } from 'zustand'
import { kanbanController } from '#core/kanban/index.ts'
import { extractChecklistItems } from '#core/markdown/checklist-items.ts'
import { tasksController } from '#core/tasks/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { NotePartProps } from '#editor/screen/note-parts.ts'
import { hashTaskContent } from '#shared/markdown/index.ts'
import { NoteTaskBoard, type NoteBoardCard, type NoteBoardStatus } from './note-task-board.tsx'

const cardsOf = (text: string): NoteBoardCard[] =>
  extractChecklistItems(text, '', '').map(({ text: task, status, lineNumber }) => {
    const contentHash = hashTaskContent(task)
    return { id: `${lineNumber}-${contentHash}`, text: task, status, lineNumber, contentHash }
  })

/** The task board in the place of a note's text. */
export default function NoteBoardView({ editor, path }: NotePartProps) {
  const text = useStore(editor.shown, (shown) => shown.text)
  const tasks = useMemo(() => cardsOf(text), [text])

  async function changeStatus(id: string, lineNumber: number, status: NoteBoardStatus) {
    const current = editor.text
    if (!cardsOf(current).some((card) => card.id === id && card.lineNumber === lineNumber))
      return uiController.showToast('This task changed. Refresh the note before trying again.', 'error')
    const line = current.split('\n')[lineNumber - 1]!
    const written = status === 'todo' ? 'open' : status
    if (!(await tasksController.updateStatusDirect(path, line, written, lineNumber)))
      uiController.showToast('The task could not be changed. Refresh the note and try again.', 'error')
  }

  return (
    <NoteTaskBoard
      tasks={tasks}
      notePath={path}
      onTaskStatusChange={(...change) => void changeStatus(...change)}
      onOrderChange={(notePath, entries) =>
        void kanbanController
          .setOrder(notePath, entries)
          .catch((error) => console.error('[kanban] the order could not be saved:', error))
      }
    />
  )
}
