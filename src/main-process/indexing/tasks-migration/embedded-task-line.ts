import { randomInt } from 'node:crypto'
import type { DbTaskPriority } from '#shared/markdown/index.ts'
import { TASK_DATE_VALUE } from '#shared/markdown/task-line.ts'

type EmbeddedStatus = 'open' | 'in_progress' | 'done'

export interface SerializedTask {
  indent?: string
  status: EmbeddedStatus
  cleanText: string
  /** Eight letters or digits. */
  id: string
  priority?: DbTaskPriority | null
  dueDate?: string | null
  createdAt?: string | null
  completedAt?: string | null
  tags?: readonly string[]
  /** A closing "^id", which only counts at the very end. */
  blockId?: string
}

export interface EmbeddedTaskLine extends Omit<SerializedTask, 'id'> {
  isTaskLine: true
  /** The line names itself a task, with an id or the bare marker. */
  tracked: boolean
  id: string | null
  needsId: boolean
  indent: string
  priority: DbTaskPriority | null
  dueDate: string | null
  createdAt: string | null
  completedAt: string | null
  tags: string[]
  blockId: string
  rawText: string
}

const LINE = /^(\s*)- \[([ /xX])\]\s+(?!\s)(.*)$/
const BLOCK_ID = /(?:^|\s)\^([A-Za-z0-9-]+)$/
const STATUS_OF: Record<string, EmbeddedStatus> = { ' ': 'open', '/': 'in_progress', x: 'done', X: 'done' }
const BOX: Record<EmbeddedStatus, string> = { open: '[ ]', in_progress: '[/]', done: '[x]' }

/** Tokens stand between blanks: a piece of a longer word is text. */
const token = (pattern: string, flags = '') => new RegExp(`(?<=^|\\s)${pattern}(?=\\s|$)`, flags)

const ID = token('@task:([A-Za-z0-9]{8})')
const MARKER = token('@task')
const PRIORITIES: [priority: DbTaskPriority, word: RegExp, number: RegExp][] = [
  ['urgent', token('!urgent', 'i'), token('p0', 'i')],
  ['high', token('!high', 'i'), token('p1', 'i')],
  ['medium', token('!med(?:ium)?', 'i'), token('p2', 'i')],
  ['low', token('!low', 'i'), token('p3', 'i')],
]
/** Stands for a piece that stays as it is, in the order in which they stand. */
const KEPT = '\uE000'
const TAG = token(`#(\\p{L}[^\\s!@#$%^&*(),.?":{}|<>${KEPT}]*)`, 'gu')
/** Matches inline code and links, whose text contains no tokens. */
const KEPT_PIECES = new RegExp(
  [/(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)/.source, /\[\[[^[\]]*\]\]/.source, /\[[^[\]]*\]\([^()]*\)/.source, KEPT].join('|'),
  'g',
)

/** Reads a task line as the older form has it: metadata as words in the text. Null for any other line. */
export function parseEmbeddedTaskLine(line: string): EmbeddedTaskLine | null {
  const match = LINE.exec(line.replace(/\r$/, ''))
  if (!match) return null
  const rawText = match[3]!.trimEnd()
  const blockId = BLOCK_ID.exec(rawText)?.[1] ?? ''
  const kept: string[] = []
  let text = (blockId ? rawText.replace(BLOCK_ID, '') : rawText).replace(KEPT_PIECES, (piece) => {
    kept.push(piece)
    return KEPT
  })
  const take = (pattern: RegExp): string | null => {
    const found = pattern.exec(text)
    if (!found) return null
    text = `${text.slice(0, found.index)} ${text.slice(found.index + found[0].length)}`
    return found[1] ?? found[0]
  }

  const id = take(ID)
  const marker = take(MARKER)
  const tracked = id !== null || marker !== null
  // In other lines "p1" is a word like any other.
  const priority =
    PRIORITIES.find(([, word, number]) => take(word) !== null || (tracked && take(number) !== null))?.[0] ?? null
  const dates = ['due', 'created', 'completed'].map((key) => take(token(`${key}:(${TASK_DATE_VALUE})`)))
  const tags = Array.from(text.matchAll(TAG), ([, tag]) => tag!.toLowerCase())
  return {
    isTaskLine: true,
    tracked,
    id,
    needsId: id === null && marker !== null,
    indent: match[1]!,
    status: STATUS_OF[match[2]!]!,
    cleanText: text
      .replace(TAG, ' ')
      .replace(/\s+/g, ' ')
      .trim()
      .replaceAll(KEPT, () => kept.shift()!),
    rawText,
    priority,
    dueDate: dates[0]!,
    createdAt: dates[1]!,
    completedAt: dates[2]!,
    tags,
    blockId,
  }
}

export function serializeTaskLine(task: SerializedTask): string {
  if (!/^[A-Za-z0-9]{8}$/.test(task.id)) {
    throw new Error(`serializeTaskLine: id must be 8 alphanumeric chars, got ${JSON.stringify(task.id)}`)
  }
  const parts = [
    task.cleanText.trim(),
    `@task:${task.id}`,
    task.priority && `!${task.priority}`,
    task.dueDate && `due:${task.dueDate}`,
    task.createdAt && `created:${task.createdAt}`,
    task.completedAt && `completed:${task.completedAt}`,
    ...(task.tags ?? []).map((tag) => `#${tag}`),
    task.blockId && `^${task.blockId}`,
  ]
  return `${task.indent ?? ''}- ${BOX[task.status]} ${parts.filter(Boolean).join(' ')}`
}

const ALPHABET = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789'

export function newTaskId(): string {
  return Array.from({ length: 8 }, () => ALPHABET[randomInt(ALPHABET.length)]).join('')
}
