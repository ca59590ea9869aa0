import { frontMatterLength } from '#shared/markdown/index.ts'
import {
  findKanbanData,
  KANBAN_FENCE,
  KANBAN_HINT,
  parseKanbanBoard,
  type KanbanBoardData,
} from '#shared/notes/index.ts'
import { withFileNameCharacters } from '#shared/paths/safe-file-name.ts'

export const KANBAN_BOARD_COLORS = ['blue', 'purple', 'teal', 'amber', 'rose', 'slate'] as const

export type BoardColor = (typeof KANBAN_BOARD_COLORS)[number]

export const INVALID_BOARD = 'Invalid board file'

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

export const isKanbanNoteContent = (text: string): boolean => findKanbanData(text) !== null

const headingOf = (name: string) => `# ${name.replace(/(?<!\s)\s*[\r\n]\s*/g, ' ')}`
const jsonOf = (board: KanbanBoardData) => JSON.stringify(board, null, 2)

export const serializeBoardToMarkdown = (board: KanbanBoardData): string =>
  `${headingOf(board.name)}\n\n${KANBAN_HINT}\n\n${KANBAN_FENCE}\n${jsonOf(board)}\n\`\`\`\n`

/** Changes the board in a note and, with its name, the heading above. All other text of the note stays. */
export function editBoardText(text: string, change: (board: KanbanBoardData) => KanbanBoardData): string {
  const board = parseKanbanBoard(text)
  const block = findKanbanData(text)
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
