import { cardsOfColumn, mergeTexts, type KanbanBoardData, type KanbanTask } from '#shared/notes/index.ts'
import { BOARD_COLUMN_STATUS } from './board-file.ts'

/** Makes the next board from the present one. It may run several times, for the page and for the file. */
export type BoardChange = (board: KanbanBoardData) => KanbanBoardData

/** Counts the cards of each column anew, in the order in which they are shown. */
function renumberBoardPositions(tasks: readonly KanbanTask[]): KanbanTask[] {
  const places = new Map<KanbanTask, number>()
  for (const column of [0, 1, 2]) cardsOfColumn(tasks, column).forEach((task, position) => places.set(task, position))
  return tasks.map((task) => {
    const position = places.get(task) ?? task.position
    return position === task.position ? task : { ...task, position }
  })
}

export const withCard = (board: KanbanBoardData, task: KanbanTask): KanbanBoardData => ({
  ...board,
  tasks: [...board.tasks, task],
})

/** At the end of its column; the numbers there may have gaps. */
export const nextPosition = ({ tasks }: KanbanBoardData, column: number): number =>
  Math.max(-1, ...cardsOfColumn(tasks, column).map(({ position }) => position)) + 1

export function withoutCard(board: KanbanBoardData, id: string): KanbanBoardData {
  const tasks = board.tasks.filter((task) => task.id !== id)
  return tasks.length === board.tasks.length ? board : { ...board, tasks: renumberBoardPositions(tasks) }
}

/** Changes a card, and sets the time of the change. Does nothing if the card no longer exists. */
export function changeCard(id: string, change: Partial<Pick<KanbanTask, 'text' | 'column'>>): BoardChange {
  const updatedAt = new Date().toISOString()
  return (board) => {
    if (!board.tasks.some((task) => task.id === id)) return board
    return { ...board, tasks: board.tasks.map((task) => (task.id === id ? { ...task, ...change, updatedAt } : task)) }
  }
}

/**
 * Writes a card's text. `read` is the text that the user began with: what others have written since stays. If they have
 * deleted the card, it comes back with the typed text.
 */
export const editCard =
  (card: KanbanTask, read: string, typed: string): BoardChange =>
  (board) => {
    const written = board.tasks.find(({ id }) => id === card.id)
    const there = written ? board : withCard(board, { ...card, position: nextPosition(board, card.column) })
    return changeCard(card.id, { text: mergeTexts(read, typed, written?.text ?? read) })(there)
  }

/** Moves cards to the columns that stand for their status among other tasks, each to the end. */
export function withCardStatuses(statuses: ReadonlyMap<string, string>): BoardChange {
  const updatedAt = new Date().toISOString()
  return (board) => {
    let changed = board
    for (const card of board.tasks) {
      const column = board.columns.findIndex((_, index) => BOARD_COLUMN_STATUS(index) === statuses.get(card.id))
      if (column < 0 || column === card.column) continue
      const moved = { ...card, column, position: nextPosition(changed, column), updatedAt }
      changed = { ...changed, tasks: changed.tasks.map((task) => (task === card ? moved : task)) }
    }
    return changed
  }
}

/** Puts a card where it was dropped: the place counts the other cards of the column. */
export function placeCard(id: string, column: number, place: number): BoardChange {
  const updatedAt = new Date().toISOString()
  return (board) => {
    const card = board.tasks.find((task) => task.id === id)
    if (!card) return board
    const target = cardsOfColumn(board.tasks, column).filter((task) => task !== card)
    target.splice(place, 0, card)
    const others = board.tasks.filter((task) => !target.includes(task))
    return {
      ...board,
      tasks: [...others, ...target.map((task, position) => ({ ...task, column, position, updatedAt }))],
    }
  }
}

/** Brings a deleted card back to its place in its column. */
export const withCardBack =
  (card: KanbanTask, place: number): BoardChange =>
  (board) =>
    board.tasks.some(({ id }) => id === card.id) ? board : placeCard(card.id, card.column, place)(withCard(board, card))

/** Takes back a move of a card to another place, unless somebody has moved it on to another column since. */
export function moveCardBack(before: KanbanBoardData, { id, column }: KanbanTask, movedTo: number): BoardChange {
  const place = cardsOfColumn(before.tasks, column).findIndex((task) => task.id === id)
  const back = placeCard(id, column, place)
  return (board) => (board.tasks.find((task) => task.id === id)?.column === movedTo ? back(board) : board)
}

/** The board as it is shown while the user writes or drags some cards, which stay in their columns until then. */
export function withCardsHeld(
  board: KanbanBoardData,
  shown: KanbanBoardData | null,
  ids: ReadonlySet<string>,
): KanbanBoardData {
  let next = board
  for (const card of shown?.tasks ?? []) {
    if (!ids.has(card.id)) continue
    const now = board.tasks.find(({ id }) => id === card.id)
    if (now?.column === card.column) continue
    const place = cardsOfColumn(shown!.tasks, card.column).indexOf(card)
    next = placeCard(card.id, card.column, place)(now ? next : withCard(next, card))
  }
  return next
}
