import { describeRepeatText, parseRepeatText } from '#core/tasks/index.ts'
import {
  formatNewTaskLine,
  getNextDayOfWeekStr,
  withTaskTime,
  type DbTaskPriority,
  type TaskTime,
} from '#shared/markdown/index.ts'
import { dateFromToday, todayDateString, WEEKDAY_NAMES } from '#shared/paths/index.ts'
import { parseTimeRange } from './parse-time-range.ts'

/** A task as it was typed into one line. */
export interface QuickAddFields {
  text: string
  priority: DbTaskPriority | null
  due: string | null
  /** Without "#", in the order in which they were typed. */
  tags: string[]
  recurrence: string | null
  time: TaskTime | null
}

export interface QuickAddResult extends QuickAddFields {
  /** "Someday" or "later" was typed. */
  noDate: boolean
}

const LONGEST_RULE = 16

/**
 * Finds "every second week" in a text. The reader of rules passes over words that it doesn't know, so the run of words
 * that says most is the rule, and what follows stays in the text. An hour is the task's own, not the rule's.
 */
function extractRepeatPhrase(text: string): { rest: string; rule: string | null } {
  const start = /(?<!\S)every(?!\S)/i.exec(text)?.index
  if (start === undefined) return { rest: text, rule: null }
  const words = text.slice(start).trimEnd().split(/\s+/)
  let [length, meaning] = [0, '']
  for (let tried = 2; tried <= Math.min(words.length, LONGEST_RULE); tried++) {
    const rule = words.slice(0, tried).join(' ')
    const said = parseRepeatText(rule)?.options.byhour ? null : describeRepeatText(rule)
    if (said && said.length > meaning.length) [length, meaning] = [tried, said]
  }
  if (!length) return { rest: text, rule: null }
  const rest = [text.slice(0, start), ...words.slice(length)].join(' ')
  return { rest, rule: words.slice(0, length).join(' ') }
}

/** Words first: "!low" counts more than "p1". Of each kind only the first one found counts, but "!urgent" always. */
const PRIORITIES: [pattern: RegExp, priority: DbTaskPriority][] = [
  [/(?<!\S)!urgent\b/gi, 'urgent'],
  [/(?<!\S)!high\b/gi, 'high'],
  [/(?<!\S)!med(?:ium)?\b/gi, 'medium'],
  [/(?<!\S)!low\b/gi, 'low'],
  [/\bp0\b/gi, 'urgent'],
  [/\bp1\b/gi, 'high'],
  [/\bp2\b/gi, 'medium'],
  [/\bp3\b/gi, 'low'],
]

const TAG = /#(\p{L}[\p{L}\p{M}\p{N}_-]*)/gu

const WEEKDAY = new RegExp(`\\bnext (${WEEKDAY_NAMES.map((name) => `${name.slice(0, 3)}[a-z]*`).join('|')})\\b`, 'i')

const weekdayOf = (word: string) => WEEKDAY_NAMES.find((name) => name.startsWith(word.slice(0, 3).toLowerCase()))!

/** Later ones take the place of earlier ones. */
const DATES: [pattern: RegExp, date: (word: string) => string][] = [
  [/\btoday\b/i, todayDateString],
  [/\btomorrow\b/i, () => dateFromToday(1)],
  [WEEKDAY, (word) => getNextDayOfWeekStr(weekdayOf(word))],
  [/\b(\d{4}-\d{2}-\d{2})\b/, (date) => date],
]

/** Reads "Call the plumber tomorrow at 3 !high #work every week". */
export function parseQuickAdd(typed: string): QuickAddResult {
  const repeat = extractRepeatPhrase(typed)
  const { rest, time } = parseTimeRange(repeat.rest)
  let text = rest
  const take = (pattern: RegExp): RegExpExecArray | null => {
    const found = new RegExp(pattern.source, pattern.flags.replace('g', '')).exec(text)
    if (found) text = text.replace(pattern, ' ')
    return found
  }

  let priority: DbTaskPriority | null = null
  for (const [pattern, value] of PRIORITIES) if (take(pattern)) priority ??= value

  const tags = Array.from(text.matchAll(TAG), ([, tag]) => tag!)
  take(TAG)

  const noDate = take(/\b(?:someday|later)\b/i) !== null
  let due: string | null = null
  for (const [pattern, date] of DATES) {
    const found = take(pattern)
    if (found) due = date(found[1] ?? found[0])
  }
  return { text: text.replace(/\s+/g, ' ').trim(), tags, priority, due, recurrence: repeat.rule, time, noDate }
}

export function buildQuickAddTaskLine({ text, tags, priority, due, recurrence, time }: QuickAddFields): string {
  const words = [text, ...tags.map((tag) => `#${tag}`)].join(' ').replace(/\s+/g, ' ').trim()
  return formatNewTaskLine(time ? withTaskTime(words, time) : words, {
    priority: priority === 'urgent' ? 'highest' : priority,
    due,
    recurrence,
  })
}
