export { INVALID_BOARD, isKanbanNoteContent, KANBAN_BOARD_COLORS, type BoardColor } from './board-file.ts'
export {
  changeCard,
  editCard,
  moveCardBack,
  placeCard,
  withCardBack,
  withCardsHeld,
  withoutCard,
  type BoardChange,
} from './board-changes.ts'
export { kanbanController } from './kanban-controller.ts'
export type { KanbanBoardRow } from './kanban-repository.ts'
export type { KanbanOrderEntry } from './order-sidecar.ts'
