import { isKanbanNoteContent } from '#core/kanban/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { mainViews } from '#core/registry/views.ts'

/** Whether the note is a board and the window has a screen for boards. */
export const opensAsBoard = (text: string): boolean =>
  !isNativeMobile() && mainViews.find('kanban-board') !== undefined && isKanbanNoteContent(text)
