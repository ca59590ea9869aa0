import { useEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { kanbanController, type KanbanOrderEntry } from '#core/kanban/index.ts'
import { extractChecklistItems } from '#core/markdown/checklist-items.ts'
import { tasksController } from '#core/tasks/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { NotePartProps } from '#editor/screen/note-parts.ts'
import { boardPlaces, cardKeys, inOrder, type BoardPlaces, type NoteBoardStatus } from './note-board-order.ts'
import { NoteTaskBoard, type NoteBoardCard } from './note-task-board.tsx'

function cardsOf(text: string): NoteBoardCard[] {
  const items = extractChecklistItems(text, '', '')
  const byLine = [...items].sort((one, other) => one.lineNumber - other.lineNumber)
  const keys = cardKeys(byLine.map((item) => item.text))
  const keyOfLine = new Map(byLine.map(({ lineNumber }, at) => [lineNumber, keys[at]!]))
  return items.map(({ text: task, status, lineNumber }) => {
    const contentHash = keyOfLine.get(lineNumber)!
    return { id: `${lineNumber}-${contentHash}`, text: task, status, lineNumber, contentHash }
  })
}

/** The places of the cards on each note's board. They are used only once the note's text has changed. */
const places = new Map<string, BoardPlaces>()

async function readPlaces(path: string) {
  const rows = await kanbanController.getOrder(path)
  const entries = rows.map(({ task_hash: taskHash, column_status: columnStatus, position }) => {
    return { taskHash, columnStatus, position }
  })
  places.set(path, boardPlaces(entries))
}

async function saveOrder(path: string, entries: KanbanOrderEntry[]) {
  places.set(path, boardPlaces(entries))
  try {
    await kanbanController.setOrder(path, entries)
  } catch (error) {
    console.error('[kanban] the order of the cards could not be saved:', error)
    uiController.showToast('The order of the cards could not be saved.', 'error')
  }
}

/** The task board in the place of a note's text. */
export default function NoteBoardView({ editor, path }: NotePartProps) {
  const text = useStore(editor.shown, (shown) => shown.text)
  const [readPath, setReadPath] = useState<string | null>(null)
  useEffect(() => {
    const show = () => setReadPath(path)
    readPlaces(path).then(show, show)
  }, [path])
  const isRead = readPath === path
  const tasks = useMemo(
    () => (isRead ? inOrder(cardsOf(text), places.get(path) ?? new Map()) : []),
    [text, path, isRead],
  )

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
    isRead && (
      <NoteTaskBoard
        tasks={tasks}
        notePath={path}
        onTaskStatusChange={(...change) => void changeStatus(...change)}
        onOrderChange={(...order) => void saveOrder(...order)}
      />
    )
  )
}
