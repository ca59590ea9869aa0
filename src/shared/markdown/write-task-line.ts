import { toOneLine } from './one-line.ts'
import {
  emptyTaskFields,
  parseTaskLine,
  PRIORITY_EMOJI,
  taskBox,
  type ParsedTaskLine,
  type TaskFields,
} from './task-line.ts'

export type WritableTaskLine = Omit<ParsedTaskLine, 'legacyId'>

const BARE_DASH: Pick<ParsedTaskLine, 'prefix' | 'marker' | 'gaps'> = { prefix: '', marker: '-', gaps: [' ', ' '] }

/** New values for some fields. Fields that are left out stay as they are. */
export type TaskLineChanges = Partial<TaskFields> & { description?: string }

/** Writes only the emoji form, and its fields always in the same order. */
export function formatTaskLine(line: WritableTaskLine): string {
  const { prefix, marker, gaps, symbol, description, fields, blockLink, trailing } = line
  const { priority, dependsOn } = fields
  const written: [emoji: string, value: string | null][] = [
    ['🆔 ', fields.id],
    ['⛔ ', dependsOn.join(',')],
    ['', priority && PRIORITY_EMOJI[priority]],
    ['🔁 ', fields.recurrence],
    ['🏁 ', fields.onCompletion],
    ['➕ ', fields.created],
    ['🛫 ', fields.start],
    ['⏳ ', fields.scheduled],
    ['📅 ', fields.due],
    ['❌ ', fields.cancelled],
    ['✅ ', fields.done],
  ]
  const fieldText = written.map(([emoji, value]) => (value ? ` ${emoji}${value}` : '')).join('')
  return (
    `${prefix}${marker}${gaps[0]}[${symbol}]${gaps[1]}${toOneLine(description + fieldText)}`.trimEnd() +
    blockLink +
    trailing
  )
}

export function formatNewTaskLine(description: string, fields: Partial<TaskFields> = {}): string {
  return formatTaskLine({
    ...BARE_DASH,
    symbol: ' ',
    description: description.trim(),
    fields: { ...emptyTaskFields(), ...fields },
    blockLink: '',
    trailing: '',
  })
}

/** Returns null if the line is no task. */
export function rewriteTaskLine(line: string, { description, ...fields }: TaskLineChanges): string | null {
  const parsed = parseTaskLine(line)
  if (!parsed) return null
  return formatTaskLine({
    ...parsed,
    description: description?.trim() ?? parsed.description,
    fields: { ...parsed.fields, ...fields },
  })
}

const HAS_CHECKBOX = new RegExp(String.raw`^(?:[-*+]|\d+[.)])\s+${taskBox()}`, 'u')

/** Adds the text that marks tasks as such, if the settings name one and the description lacks it. */
export const withGlobalFilter = (description: string, globalFilter: string): string =>
  description.includes(globalFilter) ? description : `${description} ${globalFilter}`

/** Turns any typed text into an open task. Returns null if the text is empty. */
export function normalizeNewTaskLine(text: string, globalFilter = ''): string | null {
  const typed = toOneLine(text.trim())
  const parsed = parseTaskLine(HAS_CHECKBOX.test(typed) ? typed : `- [ ] ${typed}`)
  if (!parsed?.description) return null
  const fields = { ...parsed.fields, created: null, done: null, cancelled: null }
  const description = withGlobalFilter(parsed.description, globalFilter)
  return formatTaskLine({ ...parsed, ...BARE_DASH, symbol: ' ', description, fields })
}

const ID_CHARACTERS = 'abcdefghijklmnopqrstuvwxyz0123456789'

/** Creates an id for a task on which other tasks depend. */
export function newTaskId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(6))
  return Array.from(bytes, (byte) => ID_CHARACTERS[byte % ID_CHARACTERS.length]).join('')
}
