import { describeRepeatText, parseRepeatText } from '#core/tasks/index.ts'
import {
  formatNewTaskLine,
  getNextDayOfWeekStr,
  LITERAL_SPANS,
  parseTimeRangePrefix,
  withTaskTime,
  type DbTaskPriority,
  type TaskTime,
} from '#shared/markdown/index.ts'
import { addDaysToDate, dateFromToday, todayDateString, WEEKDAY_NAMES } from '#shared/paths/index.ts'
import { MARKER_END, parseTimeRange } from './parse-time-range.ts'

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

/** Stands for a link or code while the words around it are read. */
const ASIDE = '\uFFFC'
const ASIDES = new RegExp(`${LITERAL_SPANS.source}|${ASIDE}`, LITERAL_SPANS.flags)

const LONGEST_RULE = 16

/** The start of a task's line that was copied from a note. The signs for its dates and rules are understood, too. */
const CHECKBOX = /^\s*(?:[-*+]|\d+[.)])\s+\[.\]\s/u

/**
 * Finds "every second week" in a text. The reader of rules passes over words that it doesn't know, so the run of words
 * that says most is the rule, and what follows stays in the text. An hour is the task's own, not the rule's.
 */
function extractRepeatPhrase(text: string): { rest: string; rule: string | null } {
  const start = /(?<!\S)(?:🔁\uFE0F?\s*)?every(?!\S)/iu.exec(text)?.index
  if (start === undefined) return { rest: text, rule: null }
  const words = text
    .slice(start)
    .replace(/^🔁\uFE0F?\s*/u, '')
    .trimEnd()
    .split(/\s+/)
  // A task's line can't hold a rule with other characters.
  const readable = words.findIndex((word) => /[^a-z\d,!]/i.test(word))
  const longest = Math.min(readable < 0 ? words.length : readable, LONGEST_RULE)
  let [length, meaning] = [0, '']
  for (let tried = 2; tried <= longest; tried++) {
    const rule = words.slice(0, tried).join(' ')
    const said = parseRepeatText(rule)?.options.byhour ? null : describeRepeatText(rule)
    if (said && said.length > meaning.length) [length, meaning] = [tried, said]
  }
  if (!length) return { rest: text, rule: null }
  const rest = [text.slice(0, start), ...words.slice(length)].join(' ')
  return { rest, rule: words.slice(0, length).join(' ') }
}

/** Words that stand alone: "today", but not "today's". */
const marker = (pattern: string, flags = 'i') => new RegExp(`(?<!\\S)${pattern}${MARKER_END}`, flags)

/** Words first: "!low" counts more than "p1". Of each kind only the first one found counts, but "!urgent" always. */
const PRIORITIES: [pattern: RegExp, priority: DbTaskPriority][] = [
  [marker('!urgent', 'gi'), 'urgent'],
  [marker('!high', 'gi'), 'high'],
  [marker('!med(?:ium)?', 'gi'), 'medium'],
  [marker('!low', 'gi'), 'low'],
  [marker('p0', 'gi'), 'urgent'],
  [marker('p1', 'gi'), 'high'],
  [marker('p2', 'gi'), 'medium'],
  [marker('p3', 'gi'), 'low'],
]

const TAG = marker('#(\\p{L}[\\p{L}\\p{M}\\p{N}_/-]*)', 'gu')

const WEEKDAYS = WEEKDAY_NAMES.join('|')
/** Every beginning of a name that says which day is meant. */
const WEEKDAY_BEGINNINGS = WEEKDAY_NAMES.flatMap((name) =>
  Array.from(name.slice(2), (_, more) => name.slice(0, more + 3)),
).join('|')

const weekdayOf = (word: string) => WEEKDAY_NAMES.find((name) => name.startsWith(word.toLowerCase()))!

/** The last date in the text counts. Null stands for a day that doesn't exist. */
const DATES: [pattern: RegExp, date: (word: string) => string | null][] = [
  [marker('today'), todayDateString],
  [marker('(?<!\\bafter\\s+)tomorrow'), () => dateFromToday(1)],
  [marker(`next\\s+(${WEEKDAY_BEGINNINGS})`), (word) => getNextDayOfWeekStr(weekdayOf(word))],
  [
    marker('(?<![⏳⌛🛫➕✅❌]\\uFE0F?\\s*)(?:[📅📆🗓]\\uFE0F?\\s*)?(\\d{4}-\\d{2}-\\d{2})', 'iu'),
    (date) => (addDaysToDate(date, 0) === date ? date : null),
  ],
]

/** Words such as "by Friday" are a part of the sentence, and stay there. */
const NAMED_DAY = marker(`(?:on|by|due)\\s+(${WEEKDAYS})`)

/** Days in forms that aren't read. */
const unread = (...forms: string[]) => new RegExp(`(?<![^\\s([{"'„“«])(?:${forms.join('|')})${MARKER_END}`, 'i')

const MONTH =
  '(?:jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)\\.?'
const DAY = '(?:0?[1-9]|[12]\\d|3[01])'
const UNREAD_DATE = unread(
  String.raw`\d{1,2}([./-])\d{1,2}\1(?:\d{4}|\d{2})`,
  String.raw`\d{4}([./-])\d{1,2}\2\d{1,2}`,
  String.raw`${DAY}\.(?:0?[1-9]|1[0-2])\.`,
  String.raw`(?:on|by|due)\s+\d{1,2}[./]\d{1,2}`,
  String.raw`(?:on|by|due)\s+(?:the\s+)?${DAY}(?:st|nd|rd|th)(?=\W*$|\W*\s(?:at|from|of)\s)`,
  String.raw`${MONTH}\s+(?:${DAY}(?:st|nd|rd|th)?|\d{4})`,
  String.raw`${DAY}(?:st|nd|rd|th)?\s+(?:of\s+)?${MONTH}`,
)
const UNREAD_DAY = unread(
  WEEKDAYS,
  String.raw`(?:on|by|due|this)\s+(?:${WEEKDAY_BEGINNINGS})`,
  String.raw`(?:this|next)\s+(?:week|weekend|month|year)`,
  String.raw`in\s+(?:\d+|an?|one|two|three)\s+(?:day|week|month|year)s?`,
  String.raw`after\s+tomorrow`,
)

/** At the start of a line, a time would plan the task. */
function withoutLeadingTime(text: string): string {
  const { time, rest } = parseTimeRangePrefix(text)
  return time ? `${rest} ${text.slice(0, text.length - rest.length).trim()}` : text
}

/** Reads "Call the plumber tomorrow at 3 !high #work every week". */
export function parseQuickAdd(typed: string): QuickAddResult {
  const asides = typed.match(ASIDES) ?? []
  const repeat = extractRepeatPhrase(typed.replace(CHECKBOX, '').replace(ASIDES, ASIDE))
  let text = repeat.rest
  const take = (pattern: RegExp): void => void (text = text.replace(pattern, ' '))

  let priority: DbTaskPriority | null = null
  for (const [pattern, value] of PRIORITIES) {
    if (text.search(pattern) < 0) continue
    take(pattern)
    priority ??= value
  }

  const tags = Array.from(text.matchAll(TAG), ([, tag]) => tag!)
  take(TAG)

  const later = marker('(?:someday|later)')
  const noDate = later.test(text)
  take(later)
  let due: string | null = null
  for (const [pattern, dateOf] of DATES) {
    const found = pattern.exec(text)
    const date = found && dateOf(found[1] ?? found[0])
    if (!date) continue
    take(pattern)
    due = date
  }

  const hasUnreadDate = UNREAD_DATE.test(text)
  const named = hasUnreadDate ? null : NAMED_DAY.exec(text)
  if (named) due ??= getNextDayOfWeekStr(named[1]!)
  // Its time belongs to that day, and not to today.
  const isOtherDay = hasUnreadDate || (!due && UNREAD_DAY.test(text))
  const { rest, time } = isOtherDay ? { rest: withoutLeadingTime(text.trim()), time: null } : parseTimeRange(text)

  const words = rest.replace(/\s+/g, ' ').trim()
  return {
    text: words.replaceAll(ASIDE, () => asides.shift()!),
    tags,
    priority,
    due,
    recurrence: repeat.rule,
    time,
    noDate,
  }
}

export function buildQuickAddTaskLine({ text, tags, priority, due, recurrence, time }: QuickAddFields): string {
  const words = [text.trim(), ...tags.map((tag) => `#${tag}`)].filter(Boolean).join(' ')
  return formatNewTaskLine(time ? withTaskTime(words, time) : words, {
    priority: priority === 'urgent' ? 'highest' : priority,
    due,
    recurrence,
  })
}
