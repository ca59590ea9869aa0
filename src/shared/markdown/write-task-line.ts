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

/** Returns the fields as they are written, each with a blank before it. */
const writtenFields = (fields: TaskFields): string[] =>
  [
    ['🆔 ', fields.id],
    ['⛔ ', fields.dependsOn.join(',')],
    ['', fields.priority && PRIORITY_EMOJI[fields.priority]],
    ['🔁 ', fields.recurrence],
    ['🏁 ', fields.onCompletion],
    ['➕ ', fields.created],
    ['🛫 ', fields.start],
    ['⏳ ', fields.scheduled],
    ['📅 ', fields.due],
    ['❌ ', fields.cancelled],
    ['✅ ', fields.done],
  ].map(([emoji, value]) => (value ? ` ${emoji}${value}` : ''))

/** Writes only the emoji form, and its fields always in the same order. */
export function formatTaskLine(line: WritableTaskLine): string {
  const { prefix, marker, gaps, symbol, description, fields, blockLink, trailing } = line
  const text = toOneLine(description + writtenFields(fields).join(''))
  return `${prefix}${marker}${gaps[0]}[${symbol}]${gaps[1]}${text}`.trimEnd() + blockLink + trailing
}

const withoutId = (line: string) => JSON.stringify({ ...parseTaskLine(line), legacyId: null })

/**
 * Changes the checkbox and fields of a task's line. If the user has written the fields in another order or form, the others
 * stay as they are.
 */
export function changeTaskLine(line: string, parsed: ParsedTaskLine, symbol: string, fields: TaskFields): string {
  const { prefix, marker, gaps, blockLink, trailing } = parsed
  const formatted = formatTaskLine({ ...parsed, symbol, fields })
  if (formatTaskLine(parsed) === line) return formatted
  const box = prefix.length + marker.length + gaps[0].length + 1
  const end = line.length - blockLink.length - trailing.length
  let text = line.slice(box + parsed.symbol.length, end)
  const [before, after] = [writtenFields(parsed.fields), writtenFields(fields)]
  for (const [index, field] of before.entries()) {
    if (field === after[index]) continue
    const from = field ? text.lastIndexOf(field) : text.length
    text = text.slice(0, from) + after[index] + text.slice(from + field.length)
  }
  const changed = line.slice(0, box) + symbol + text + line.slice(end)
  // Some forms can't be changed in their place.
  return withoutId(changed) === withoutId(formatted) ? changed : formatted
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
  const changed = { ...parsed.fields, ...fields }
  const words = description?.trim() ?? parsed.description
  if (words === parsed.description) return changeTaskLine(line, parsed, parsed.symbol, changed)
  return formatTaskLine({ ...parsed, description: words, fields: changed })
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
