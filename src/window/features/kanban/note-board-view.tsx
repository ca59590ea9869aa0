import { useEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { kanbanController, type KanbanOrderEntry } from '#core/kanban/index.ts'
import { extractChecklistItems } from '#core/markdown/checklist-items.ts'
import { identityOfTaskText, tasksController } from '#core/tasks/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { NotePartProps } from '#editor/screen/note-parts.ts'
import { hashTaskContent } from '#shared/markdown/index.ts'
import { NoteTaskBoard, type NoteBoardCard, type NoteBoardStatus } from './note-task-board.tsx'

/** The hash leaves out dates and the like, which change with the status. */
const cardsOf = (text: string): NoteBoardCard[] =>
  extractChecklistItems(text, '', '').map(({ text: task, status, lineNumber }) => {
    const contentHash = hashTaskContent(identityOfTaskText(task) ?? task)
    return { id: `${lineNumber}-${contentHash}`, text: task, status, lineNumber, contentHash }
  })

/** The places of the cards on each note's board, by their hashes. They matter only once the text has changed. */
const places = new Map<string, Map<string, number>>()

/** Cards without a place stand last, as in the note. */
function inOrder(cards: NoteBoardCard[], path: string): NoteBoardCard[] {
  const known = places.get(path)
  if (!known) return cards
  const placeOf = ({ contentHash }: NoteBoardCard) => known.get(contentHash) ?? Infinity
  return cards.sort((one, other) => (placeOf(one) === placeOf(other) ? 0 : placeOf(one) - placeOf(other)))
}

async function readPlaces(path: string) {
  const rows = await kanbanController.getOrder(path)
  places.set(path, new Map(rows.map(({ task_hash, position }) => [task_hash, position])))
}

async function saveOrder(path: string, entries: KanbanOrderEntry[]) {
  places.set(path, new Map(entries.map(({ taskHash, position }) => [taskHash, position])))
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
  const tasks = useMemo(() => (isRead ? inOrder(cardsOf(text), path) : []), [text, path, isRead])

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
