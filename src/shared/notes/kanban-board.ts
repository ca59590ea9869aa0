import { fenceWalker, toOneLine } from '../markdown/index.ts'

export interface KanbanTask {
  id: string
  text: string
  /** The index in the board's columns. */
  column: number
  position: number
  createdAt: string
  updatedAt: string
}

/** What the block of a board note holds. Members that other programs add are kept. */
export interface KanbanBoardData {
  version: number
  name: string
  color: string
  columns: string[]
  tasks: KanbanTask[]
}

export const KANBAN_FENCE = '```yorv-kanban'
const DATA_END = '\n```'
/** Stands above the data, for people who read the note in another program. */
export const KANBAN_HINT = '> Yorv Kanban Board - Edit in Yorv'

/**
 * Returns the position of the board's JSON in the note. A note that only tells of such a block has it within a line or in
 * other code, or without data.
 */
export function findKanbanData(text: string): { from: number; to: number } | null {
  if (!text.includes(KANBAN_FENCE)) return null
  const isCode = fenceWalker()
  let from = 0
  for (const line of text.split('\n')) {
    from += line.length + 1
    // An empty line tells whether code is open, and changes nothing.
    if (!isCode('') && line.trimEnd() === KANBAN_FENCE && /^\s*\{/.test(text.slice(from, from + 100))) {
      const to = text.indexOf(DATA_END, from)
      return to === -1 ? null : { from, to }
    }
    isCode(line)
  }
  return null
}

const isCard = (card: unknown): card is KanbanTask => {
  const { id, text } = (card ?? {}) as Partial<KanbanTask>
  return typeof id === 'string' && typeof text === 'string'
}

/** Null for a note without a board, and for one whose data can't be shown without losing some of it. */
export function parseKanbanBoard(text: string): KanbanBoardData | null {
  const block = findKanbanData(text)
  if (!block) return null
  let data: Partial<KanbanBoardData> | null
  try {
    data = JSON.parse(text.slice(block.from, block.to))
  } catch (error) {
    console.warn('[kanban] failed to parse board data JSON', error)
    return null
  }
  const { version, name, columns, tasks } = data ?? {}
  const isBoard =
    typeof version === 'number' &&
    typeof name === 'string' &&
    Array.isArray(columns) &&
    columns.length === 3 &&
    Array.isArray(tasks) &&
    tasks.every(isCard)
  return isBoard ? (data as KanbanBoardData) : null
}

/** The cards of a column as they are shown. */
export const cardsOfColumn = (tasks: readonly KanbanTask[], column: number): KanbanTask[] =>
  tasks.filter((task) => task.column === column).sort((one, other) => one.position - other.position)

/**
 * Writes a board as people read it, its columns with their cards, in as many lines as its data take. Whatever a card says,
 * its line is no task, heading or code of the note.
 */
export function withKanbanWords(text: string): string {
  const board = parseKanbanBoard(text)
  if (!board) return text
  const { from, to } = findKanbanData(text)!
  const above = text.slice(0, from).replace(KANBAN_HINT, '').replace(KANBAN_FENCE, '')
  const words = board.columns.flatMap((name, column) => [
    `${name}:`,
    ...cardsOfColumn(board.tasks, column).map((card) => `• ${toOneLine(card.text)}`),
  ])
  const lines = text.slice(from, to).split('\n').fill('')
  // Another program may have written the data in a single line.
  Object.assign(lines, words.length > lines.length ? [words.join(' ')] : words)
  return `${above}${lines.join('\n')}\n${text.slice(to + DATA_END.length)}`
}
