import { appStore, findNote, readDroppedNotePath } from '#core/workspace/index.ts'

/**
 * The note that is being dragged from the tree. The browser reveals a drag's data only at the drop, so the store has
 * the path.
 */
export function draggedNotePath(): string | null {
  const { draggingNote, notes } = appStore.getState()
  const note = draggingNote && !draggingNote.isDirectory && findNote(notes, draggingNote.path)
  return note && !note.isDirectory ? note.path : null
}

export const droppedNotePath = (data: DataTransfer, component: string): string | null =>
  draggedNotePath() ?? readDroppedNotePath(data, appStore.getState().notes, component)
