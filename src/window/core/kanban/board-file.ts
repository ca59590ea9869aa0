import { frontMatterLength } from '#shared/markdown/index.ts'
import { withFileNameCharacters } from '#shared/paths/safe-file-name.ts'

export const KANBAN_BOARD_COLORS = ['blue', 'purple', 'teal', 'amber', 'rose', 'slate'] as const

export type BoardColor = (typeof KANBAN_BOARD_COLORS)[number]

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

export const INVALID_BOARD = 'Invalid board file'

const FENCE = '```yorv-kanban'
const OPENING = new RegExp(`${FENCE}\\r?\\n`)
const COLUMN_STATUS = ['open', 'in_progress', 'done']

/** The status that its column gives a card among the other tasks. */
export const BOARD_COLUMN_STATUS = (column: number): string => COLUMN_STATUS[column] ?? 'open'

const newId = (kind: string) => `${kind}_${Date.now()}_${Math.random().toString(36).slice(2, 8)}`
export const generateBoardId = () => newId('board')
export const generateBoardTaskId = () => newId('task')

export const createDefaultBoardData = (name: string, color: string = 'blue'): KanbanBoardData => ({
  version: 1,
  name,
  color,
  columns: ['Todo', 'In Progress', 'Done'],
  tasks: [],
})

export const isKanbanNoteContent = (text: string): boolean => text.includes(FENCE)

/** Returns the position of the board's JSON in the note. */
function findBlock(text: string): { from: number; to: number } | null {
  const fence = OPENING.exec(text)
  if (!fence) return null
  const from = fence.index + fence[0].length
  const to = text.indexOf('\n```', from)
  return to === -1 ? null : { from, to }
}

const isCard = (card: unknown): card is KanbanTask => {
  const { id, text } = (card ?? {}) as Partial<KanbanTask>
  return typeof id === 'string' && typeof text === 'string'
}

/** Null for a note without a board, and for one whose data can't be shown without losing some of it. */
export function parseKanbanBoard(text: string): KanbanBoardData | null {
  const block = findBlock(text)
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

const headingOf = (name: string) => `# ${name.replace(/(?<!\s)\s*[\r\n]\s*/g, ' ')}`
const jsonOf = (board: KanbanBoardData) => JSON.stringify(board, null, 2)

export const serializeBoardToMarkdown = (board: KanbanBoardData): string =>
  `${headingOf(board.name)}\n\n> Yorv Kanban Board - Edit in Yorv\n\n${FENCE}\n${jsonOf(board)}\n\`\`\`\n`

/** Changes the board in a note and, with its name, the heading above. All other text of the note stays. */
export function editBoardText(text: string, change: (board: KanbanBoardData) => KanbanBoardData): string {
  const board = parseKanbanBoard(text)
  const block = findBlock(text)
  if (!board || !block) throw new Error(INVALID_BOARD)
  const changed = change(board)
  if (changed === board) return text
  let before = text.slice(0, block.from)
  if (changed.name !== board.name) {
    const lines = before.split('\n')
    const [old, start] = [headingOf(board.name).trimEnd(), frontMatterLength(lines)]
    const heading = lines.findIndex((line, index) => index >= start && line.trimEnd() === old)
    if (heading !== -1) lines[heading] = headingOf(changed.name)
    before = lines.join('\n')
  }
  return before + jsonOf(changed) + text.slice(block.to)
}

/** The file name of a new board, without its suffix. */
export const boardFileBaseName = (name: string): string =>
  withFileNameCharacters(name.trim()).slice(0, 100).trim() || 'Untitled Board'
