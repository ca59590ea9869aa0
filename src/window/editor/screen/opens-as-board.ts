import { isKanbanNoteContent } from '#core/kanban/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { mainViews } from '#core/registry/views.ts'

/** A board is worked on as one, as long as the window has the screen for it. */
export const opensAsBoard = (text: string): boolean =>
  !isNativeMobile() && mainViews.find('kanban-board') !== undefined && isKanbanNoteContent(text)
