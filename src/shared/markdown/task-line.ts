import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { DIRECTION_MARKS, withoutDirectionMarks } from '../language/direction-marks.ts'
import { localDateKey } from '../paths/date-keys.ts'
import { withoutLiterals } from './literal-spans.ts'

export type TaskPriority = 'highest' | 'high' | 'medium' | 'low' | 'lowest'
export type TaskStatusType = 'TODO' | 'IN_PROGRESS' | 'DONE' | 'CANCELLED' | 'NON_TASK'

/** The fields of a task besides its text. Dates are date keys. */
export interface TaskFields {
  priority: TaskPriority | null
  created: string | null
  start: string | null
  scheduled: string | null
  due: string | null
  cancelled: string | null
  done: string | null
  recurrence: string | null
  onCompletion: 'keep' | 'delete' | null
  id: string | null
  dependsOn: string[]
}

export interface ParsedTaskLine {
  /** The indentation and the marks of a block quote. */
  prefix: string
  marker: string
  /** The spaces before and after the checkbox. The lines below may be indented to match them. */
  gaps: [before: string, behind: string]
  symbol: string
  description: string
  fields: TaskFields
  /** The " ^id" at the end, with its space, or an empty text. */
  blockLink: string
  /** The spaces at the end of the line, since two of them are a line break. */
  trailing: string
  /** The id of an "@task:" mark, which older notes contain. */
  legacyId: string | null
}

export function emptyTaskFields(): TaskFields {
  return {
    priority: null,
    created: null,
    start: null,
    scheduled: null,
    due: null,
    cancelled: null,
    done: null,
    recurrence: null,
    onCompletion: null,
    id: null,
    dependsOn: [],
  }
}

export function taskStatusOf(symbol: string): TaskStatusType {
  switch (symbol) {
    case 'x':
    case 'X':
      return 'DONE'
    case '/':
      return 'IN_PROGRESS'
    case '-':
      return 'CANCELLED'
    case '>':
      return 'NON_TASK'
    default:
      return 'TODO'
  }
}

export const PRIORITY_EMOJI: Record<TaskPriority, string> = {
  highest: '🔺',
  high: '⏫',
  medium: '🔼',
  low: '🔽',
  lowest: '⏬',
}

const priorityOfEmoji = new Map(
  Object.entries(PRIORITY_EMOJI).map(([priority, emoji]) => [emoji, priority as TaskPriority]),
)

/**
 * Returns the source of a pattern for a task's box. A blank follows the box, or the end of the line: otherwise the
 * brackets hold a link's text, as in "- [1](https://…)". Only an empty box may touch its words, since it can't be one.
 */
export const taskBox = (symbol = String.raw`[^\n\r\u2028\u2029]`) => String.raw`\[${symbol}\](?=\s|$|(?<=\[ \])[^(])`

const TASK_LINE = new RegExp(
  String.raw`^([\s>]*)([-*+]|\d+[.)])( +)${taskBox(String.raw`([^\n\r\u2028\u2029])`)}([ \t]*)(?![ \t])([^\n]*)$`,
  'u',
)
const BLOCK_LINK = / \^[A-Za-z0-9-]+$/
const DATE_KEY = /^\d{4}-\d{2}-\d{2}$/

const TAG = '#[^\\s!@#$%^&*(),.?":{}|<>]+'
// "#12" is a number and no tag, as everywhere in notes.
const EVERY_TAG = new RegExp(`(?<=^|\\s)(?=#\\p{L})${TAG}`, 'gu')
const TRAILING_TAG = new RegExp(`(?<=^|\\s)${TAG}$`)

const idList = (value: string) => value.replaceAll(' ', '').split(',').filter(Boolean)

function completionRule(value: string): 'keep' | 'delete' | null {
  const rule = value.trim().toLowerCase()
  return rule === 'keep' || rule === 'delete' ? rule : null
}

type FieldRule = [pattern: RegExp, set: (fields: TaskFields, value: string) => void]

const DATE_VALUE = `\\uFE0F?[ ${DIRECTION_MARKS}]*(\\d{4}-\\d{2}-\\d{2})$`

/** The fields at the end of a line. Each pass tries them in this order. */
const EMOJI_FIELDS: FieldRule[] = [
  [/([🔺⏫🔼🔽⏬])\uFE0F?$/u, (fields, value) => (fields.priority = priorityOfEmoji.get(value) ?? null)],
  [new RegExp(`✅${DATE_VALUE}`, 'u'), (fields, value) => (fields.done = value)],
  [new RegExp(`❌${DATE_VALUE}`, 'u'), (fields, value) => (fields.cancelled = value)],
  [new RegExp(`[📅📆🗓]${DATE_VALUE}`, 'u'), (fields, value) => (fields.due = value)],
  [new RegExp(`[⏳⌛]${DATE_VALUE}`, 'u'), (fields, value) => (fields.scheduled = value)],
  [new RegExp(`🛫${DATE_VALUE}`, 'u'), (fields, value) => (fields.start = value)],
  [new RegExp(`➕${DATE_VALUE}`, 'u'), (fields, value) => (fields.created = value)],
  [/🔁\uFE0F?([A-Za-z0-9, !]+)$/u, (fields, value) => (fields.recurrence = value.trim())],
  // If other words follow the flag, it belongs to the text.
  [/🏁\uFE0F? *(keep|delete)$/iu, (fields, value) => (fields.onCompletion = completionRule(value))],
  [/🆔\uFE0F? *([A-Za-z0-9_-]+)$/u, (fields, value) => (fields.id = value)],
  [/⛔\uFE0F? *([A-Za-z0-9_-]+(?: *, *[A-Za-z0-9_-]+)*)$/u, (fields, value) => (fields.dependsOn = idList(value))],
]

const INLINE_FIELD =
  /[[(](due|scheduled|start|created|cancelled|completion|priority|repeat|onCompletion|id|dependsOn)::/

/** Stores a value in its field, and returns false if the field can't have this value. */
function setInlineField(fields: TaskFields, key: string, value: string): boolean {
  switch (key) {
    case 'due':
    case 'scheduled':
    case 'start':
    case 'created':
    case 'cancelled':
      if (!DATE_KEY.test(value)) return false
      fields[key] = value
      return true
    case 'completion':
      if (!DATE_KEY.test(value)) return false
      fields.done = value
      return true
    case 'priority': {
      const priority = value.toLowerCase()
      if (!Object.hasOwn(PRIORITY_EMOJI, priority)) return false
      fields.priority = priority as TaskPriority
      return true
    }
    case 'repeat':
      fields.recurrence = value || fields.recurrence
      return value !== ''
    case 'id':
      fields.id = value || fields.id
      return value !== ''
    case 'onCompletion':
      fields.onCompletion = completionRule(value) ?? fields.onCompletion
      return completionRule(value) !== null
    default:
      fields.dependsOn = idList(value)
      return true
  }
}

const BLANK_OR_MARK = new RegExp(`[\\s${DIRECTION_MARKS}]`)

/** Copied dates often have a mark of direction behind them. */
function withoutClosingMarks(text: string): string {
  let end = text.length
  while (end > 0 && BLANK_OR_MARK.test(text[end - 1]!)) end--
  return text.slice(0, end)
}

const isClosing = (character: string | undefined) => character === ']' || character === ')'

/** Removes one "[key:: value]" from the end and returns the rest, or returns null if there is none. */
function takeInlineField(body: string, fields: TaskFields): string | null {
  const end = body.length - 1
  if (end < 1 || !isClosing(body[end])) return null
  const from = Math.max(body.lastIndexOf(']', end - 1), body.lastIndexOf(')', end - 1)) + 1
  const segment = body.slice(from, end)
  const match = INLINE_FIELD.exec(segment)
  if (!match) return null
  const value = withoutDirectionMarks(segment.slice(match.index + match[0].length)).trim()
  return setInlineField(fields, match[1]!, value) ? body.slice(0, from + match.index).trimEnd() : null
}

const DATE_TIME = '\\d{4}-\\d{2}-\\d{2}(?:T\\d{2}:\\d{2}(?::\\d{2})?(?:\\.\\d{1,3})?(?:Z|[+-]\\d{2}:?\\d{2})?)?'

/** Matches a date, or a date with time and zone, as in "due:…" of older notes. */
export const TASK_DATE_VALUE = DATE_TIME

const MARKS = `[${DIRECTION_MARKS}]*`
const word = (pattern: string, flags = '') => new RegExp(`(?<=^|\\s)${MARKS}${pattern}${MARKS}(?=\\s|$)`, flags)

const LEGACY_ID = word('@task:([A-Za-z0-9]{8})')
const LEGACY_DATES: [RegExp, 'due' | 'created' | 'done'][] = [
  [word(`due:(${DATE_TIME})`), 'due'],
  [word(`created:(${DATE_TIME})`), 'created'],
  [word(`completed:(${DATE_TIME})`), 'done'],
]
const PRIORITY_WORDS: [RegExp, TaskPriority][] = [
  [word('!urgent', 'i'), 'highest'],
  [word('!high', 'i'), 'high'],
  [word('!med(?:ium)?', 'i'), 'medium'],
  [word('!low', 'i'), 'low'],
]
// "p1" is a plain word, unless the line is known to have the older form.
const PRIORITY_NUMBERS: [RegExp, TaskPriority][] = [
  [word('p0', 'i'), 'highest'],
  [word('p1', 'i'), 'high'],
  [word('p2', 'i'), 'medium'],
  [word('p3', 'i'), 'low'],
]

/** Returns the local day of a value with a time zone, and the written day of any other value. */
function dayOf(value: string): string {
  if (value.includes('T') && /(?:Z|[+-]\d{2}:?\d{2})$/.test(value)) {
    const instant = new Date(value.replace(/([+-]\d{2})(\d{2})$/, '$1:$2'))
    if (!Number.isNaN(instant.getTime())) return localDateKey(instant)
  }
  return value.slice(0, 10)
}

/** A word that stands for a field of a task, as in older notes. The value of a date is its local day. */
export type LegacyToken = { from: number; to: number } & (
  | { field: 'id' | 'due' | 'created' | 'done'; value: string }
  | { field: 'priority'; value: TaskPriority }
)

function findLegacyTokens(text: string): LegacyToken[] {
  const tokens: LegacyToken[] = []
  let prose: string | null = null
  const find = (pattern: RegExp) => {
    if (!pattern.test(text)) return null
    prose ??= withoutLiterals(text)
    const match = pattern.exec(prose)
    return match && { from: match.index, to: match.index + match[0].length, value: match[1] ?? '' }
  }
  const id = find(LEGACY_ID)
  if (id) tokens.push({ ...id, field: 'id' })
  for (const [pattern, field] of LEGACY_DATES) {
    const date = find(pattern)
    if (date) tokens.push({ ...date, field, value: dayOf(date.value) })
  }
  for (const [pattern, value] of id ? [...PRIORITY_WORDS, ...PRIORITY_NUMBERS] : PRIORITY_WORDS) {
    const found = find(pattern)
    if (!found) continue
    tokens.push({ ...found, field: 'priority', value })
    break
  }
  return tokens.sort((one, other) => one.from - other.from)
}

/** Returns where such words stand in a task line. */
export function legacyTokensOf(line: string): LegacyToken[] {
  const text = TASK_LINE.exec(line)?.[6] ?? ''
  const start = line.length - text.length
  return findLegacyTokens(text).map((token) => ({ ...token, from: start + token.from, to: start + token.to }))
}

function takeLegacyTokens(text: string, fields: TaskFields): { body: string; legacyId: string | null } {
  const tokens = findLegacyTokens(text)
  let legacyId: string | null = null
  let body = text
  for (const { from, to, ...token } of tokens.reverse()) {
    body = `${body.slice(0, from)} ${body.slice(to)}`
    if (token.field === 'id') legacyId = token.value
    else if (token.field === 'priority') fields.priority = token.value
    else fields[token.field] = token.value
  }
  return { body: tokens.length ? body.replace(/\s{2,}/g, ' ').trim() : text, legacyId }
}

const MAX_PASSES = 20

/** Removes the fields and tags from the end of a task's text. */
function takeClosingFields(text: string, fields: TaskFields): { body: string; tags: string } {
  let body = text
  let tags = ''
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const before = body
    let rest = withoutClosingMarks(body)
    for (const [pattern, set] of EMOJI_FIELDS) {
      const field = pattern.exec(rest)
      if (!field) continue
      set(fields, field[1]!)
      body = rest.slice(0, field.index).trimEnd()
      rest = withoutClosingMarks(body)
    }
    body = takeInlineField(rest, fields) ?? body
    const tag = TRAILING_TAG.exec(body)
    if (tag) {
      tags = tags ? `${tag[0]} ${tags}` : tag[0]
      body = body.slice(0, tag.index).trimEnd()
    }
    if (body === before) break
  }
  return { body, tags }
}

/** Returns where the fields and tags at the end of a task line begin, or null if the line is no task. */
export function closingFieldsStart(line: string): number | null {
  const text = TASK_LINE.exec(line)?.[6]
  if (text === undefined) return null
  let body = text.trimEnd().replace(BLOCK_LINK, '').trimEnd()
  for (const { from, to } of findLegacyTokens(body)) body = body.slice(0, from) + ' '.repeat(to - from) + body.slice(to)
  return line.length - text.length + takeClosingFields(body.trimEnd(), emptyTaskFields()).body.length
}

/** Reads a list line with a checkbox, without a carriage return at its end. Returns null for any other line. */
export function parseTaskLine(line: string): ParsedTaskLine | null {
  const match = TASK_LINE.exec(line)
  if (!match) return null
  const text = match[6]!
  let body = text.trimEnd()
  const trailing = body && text.slice(body.length).replace('\r', '')
  const blockLink = BLOCK_LINK.exec(body)?.[0] ?? ''
  if (blockLink) body = body.slice(0, -blockLink.length).trimEnd()

  const fields = emptyTaskFields()
  const legacy = takeLegacyTokens(body, fields)
  const { body: words, tags } = takeClosingFields(legacy.body, fields)

  return {
    prefix: match[1]!,
    marker: match[2]!,
    gaps: [match[3]!, match[5] || ' '],
    symbol: match[4]!,
    description: words && tags ? `${words} ${tags}` : words || tags,
    fields,
    blockLink,
    trailing,
    legacyId: legacy.legacyId,
  }
}

/** Returns what stands behind the checkbox of a task's line, with its fields. */
export const taskTextOf = (line: string): string => line.slice(line.indexOf(']') + 1).trim()

/** Two lines are the same task if this returns the same text for both. */
export function normalizeTaskText(text: string): string {
  return text.trim().replace(/\s+/g, ' ').toLowerCase()
}

/** Returns the tags of a description in order, as they are written, with "#". */
export const writtenTaskTags = (description: string): string[] => description.match(EVERY_TAG) ?? []

/** Returns the tags of a description in order, in lower case and without "#". */
export const extractTaskTags = (description: string): string[] =>
  writtenTaskTags(description).map((tag) => tag.slice(1).toLowerCase())

/** Returns the text to show, without tags and without the text that marks tasks as such. */
export function toCleanText(description: string, globalFilter = ''): string {
  const text = globalFilter ? description.replaceAll(globalFilter, ' ') : description
  return text
    .replace(EVERY_TAG, ' ')
    .replace(/\s{2,}/g, ' ')
    .trim()
}

/** Identifies a task by its text, so that its row is found again after the line has moved. */
export function hashTaskContent(identity: string): string {
  return bytesToHex(sha256(utf8ToBytes(normalizeTaskText(identity))).subarray(0, 8))
}

/** Returns the text to show for the part after a checkbox. */
export function cleanTaskText(text: string): string {
  const parsed = parseTaskLine(`- [ ] ${text}`)
  return (parsed ? toCleanText(parsed.description) : text.trim())
    .replace(word('@task', 'g'), ' ')
    .replace(/\s{2,}/g, ' ')
    .trim()
}
