import { appStore, findNote, readDroppedNotePath } from '#core/workspace/index.ts'

/** The note on its way from the tree. What a drag brings can be read only when it is dropped, so the store has it. */
export function draggedNotePath(): string | null {
  const { draggingNote, notes } = appStore.getState()
  const note = draggingNote && !draggingNote.isDirectory && findNote(notes, draggingNote.path)
  return note && !note.isDirectory ? note.path : null
}

export const droppedNotePath = (data: DataTransfer, component: string): string | null =>
  draggedNotePath() ?? readDroppedNotePath(data, appStore.getState().notes, component)
