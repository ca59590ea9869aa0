import { getNextDayOfWeekStr } from '#shared/markdown/index.ts'
import { addDaysToDate, dateFromToday, parseLocalDate, todayDateString, WEEKDAY_NAMES } from '#shared/paths/index.ts'
import { namesForeignDay } from './days-in-other-languages.ts'
import {
  DAY,
  FOR_ANOTHER,
  MARKER_END,
  MONTH,
  PHRASE_END,
  WEEKDAY_BEGINNINGS,
  weekdayOf,
  wordsFrom,
} from './typed-words.ts'

export const MONTHS = 'January February March April May June July August September October November December'.split(' ')

/** From one February 29 to the next. */
const MOST_YEARS = 8

/** Returns the next such day from today on, or null if no year has it. */
export function nextDayOfYear(month: string, day: string): string | null {
  const today = todayDateString()
  const beginning = month.slice(0, 3).toLowerCase()
  const monthOfYear = MONTHS.findIndex((name) => name.toLowerCase().startsWith(beginning)) + 1
  const rest = [monthOfYear, Number(day)].map((part) => String(part).padStart(2, '0')).join('-')
  for (let ahead = 0; ahead <= MOST_YEARS; ahead++) {
    const date = `${Number(today.slice(0, 4)) + ahead}-${rest}`
    if (date >= today && addDaysToDate(date, 0) === date) return date
  }
  return null
}

/** Two months in a row may lack a 31st only if a shorter one and today's lie between. */
const LONGEST_WAIT = 62

/** With a weekday, none if the next such day is another one, as in "Watch Friday the 13th". */
function nextDayOfMonth({ day, weekday, name = weekday }: Record<string, string | undefined>): string | null {
  const ending = `-${day!.padStart(2, '0')}`
  const days = Array.from({ length: LONGEST_WAIT }, (_, ahead) => dateFromToday(ahead))
  const next = days.find((date) => date.endsWith(ending)) ?? null
  const isThat = !next || !name || WEEKDAY_NAMES[parseLocalDate(next).getDay()] === weekdayOf(name)
  return isThat ? next : null
}

/** On March 4, "Dispute the charge on March 2" isn't about next year. */
const LONGEST_PLAN = 330

function dayOfYear({ day, month, first, then, year }: Record<string, string | undefined>): string | null {
  const next = nextDayOfYear((month ?? first)!, (day ?? then)!)
  if (!next || !year) return next && next < dateFromToday(LONGEST_PLAN) ? next : null
  const date = year + next.slice(4)
  return date >= todayDateString() && addDaysToDate(date, 0) === date ? date : null
}

const NUMBERS = ['one', 'two', 'three', 'four', 'five', 'six', 'seven']
const numberOf = (word: string) => Number(word) || Math.max(1, NUMBERS.indexOf(word.toLowerCase()) + 1)

const NTH = '(?:st|nd|rd|th)'
const WEEKDAY = `(?:${WEEKDAY_BEGINNINGS})`
const PART_OF_DAY = String.raw`(?=\s+(?:morning|afternoon|evening|night|noon)(?!\p{L}))`

/** "Brunch Saturday", but not "Saturday shoes" */
const ENDS_PHRASE = `(?:${PART_OF_DAY}|${PHRASE_END})`

/** Not in "Mon and Wed", nor in "Friday the 13th", which may be another Friday than the next one. */
const ONE_WEEKDAY =
  String.raw`(?<weekday>${WEEKDAY})(?!\s*(?:[,&/–-]|and|or|to|until|till|through)\s*${WEEKDAY}(?!\p{L}))` +
  String.raw`(?!,?\s+(?:the\s+)?${DAY}(?:${NTH}|\s+(?:at|from)\s))`

/** The task itself isn't on such a day: "book a table for Friday", "lie in the sun". */
const IS_OTHERS = `&|the|a|last|next|from|and|or|in|with|except|but|good|black|cyber|easter|${FOR_ANOTHER}`

/** "On Friday" may stand anywhere in a sentence, a day alone only at the end of a phrase. */
const inSentence = (day: string) => [
  new RegExp(String.raw`(?<!\S)(?:on|by|due|this)\s+(?:the\s+)?${day}${MARKER_END}(?!\s+(?:next|week)(?!\p{L}))`, 'iu'),
  new RegExp(String.raw`(?<!\S)(?<!(?<!\S)(?:${IS_OTHERS}|${WEEKDAY}),?\s+)${day}${MARKER_END}${ENDS_PHRASE}`, 'iu'),
]

/** "In a day" may be how long it takes. */
const IN_DAYS = wordsFrom(
  String.raw`in\s+(?!an?\s+day)(?<count>\d{1,3}|an?|${NUMBERS.join('|')})\s+(?<unit>day|week)s?${PHRASE_END}`,
)

type Parts = Record<string, string | undefined>

const DAYS: [patterns: RegExp[], date: (parts: Parts) => string | null][] = [
  [
    inSentence(
      String.raw`(?:${WEEKDAY},?\s+)?(?:(?<day>${DAY})${NTH}?\s+(?:of\s+)?(?<month>${MONTH})|` +
        String.raw`(?<first>${MONTH})\s+(?:the\s+)?(?<then>${DAY})${NTH}?)(?:,?\s+(?<year>\d{4})|(?!,?\s+\d{4}))`,
    ),
    dayOfYear,
  ],
  [
    [
      wordsFrom(
        String.raw`(?:(?:on|by|due)\s+(?:(?<name>${WEEKDAY}),?\s+)?|(?<weekday>${WEEKDAY}),?\s+)(?:the\s+)?(?<day>${DAY})${NTH}(?=[^\p{L}\p{N}]*(?:$|\s(?:at\s|from\s|\d)))`,
      ),
    ],
    nextDayOfMonth,
  ],
  [[IN_DAYS], ({ count, unit }) => dateFromToday(numberOf(count!) * (unit!.toLowerCase() === 'week' ? 7 : 1))],
  [
    [...inSentence(ONE_WEEKDAY), wordsFrom(String.raw`(?<=(?::\d{2}|[ap]\.?m\.?),?\s+)${ONE_WEEKDAY}`)],
    ({ weekday }) => getNextDayOfWeekStr(weekdayOf(weekday!)),
  ],
]

interface TypedDay {
  date: string
  /** The words that name it, and their place. */
  words: string
  index: number
  /** Tomorrow, they would mean another day. */
  isRelative: boolean
}

/** Finds a day in a sentence, such as "Sat", "on Friday", "in 3 days" or "January 5th". */
export function findTypedDay(text: string): TypedDay | null {
  for (const [patterns, dateOf] of DAYS) {
    for (const pattern of patterns) {
      const found = pattern.exec(text)
      const date = found && dateOf(found.groups!)
      if (date) return { date, words: found[0], index: found.index, isRelative: pattern === IN_DAYS }
    }
  }
  return null
}

/** Days in forms that aren't read, and those of something else. */
const UNREAD_DATE = wordsFrom(
  String.raw`\d{1,2}([./-])\d{1,2}\1(?:\d{4}|\d{2})`,
  String.raw`\d{4}([./-])\d{1,2}\2\d{1,2}`,
  String.raw`${DAY}\.(?:0?[1-9]|1[0-2])\.`,
  String.raw`(?:on|by|due)\s+\d{1,2}[./]\d{1,2}`,
  String.raw`\d{1,2}/\d{1,2}(?=,?\s+(?:(?:at|from|@)\s+)?\d)`,
  String.raw`${DAY}${NTH}(?=[^\p{L}\p{N}]*(?:$|\s(?:at\s|from\s|of\s|\d)))`,
  String.raw`${MONTH}\s+(?:${DAY}${NTH}?(?:\s*[–-]\s*${DAY}${NTH}?)?|\d{4})`,
  String.raw`(?:${DAY}${NTH}?\s*[–-]\s*)?${DAY}${NTH}?\s+(?:of\s+)?${MONTH}`,
)
const UNREAD_DAY = wordsFrom(
  `(?:${WEEKDAY_NAMES.join('|')})s?`,
  String.raw`(?:on|by|due|this)\s+${WEEKDAY}`,
  String.raw`${WEEKDAY}(?:\s*[,&/–-]\s*${WEEKDAY})+`,
  String.raw`(?<!\bthe\s+)${WEEKDAY}${ENDS_PHRASE}`,
  String.raw`(?<=^\s*)${WEEKDAY}`,
  String.raw`weekend|(?:this|next)\s+(?:week|month|year)`,
  String.raw`in\s+(?:\d+|an?|${NUMBERS.join('|')})\s+(?:day|week|month|year)s?`,
  String.raw`(?:${FOR_ANOTHER}|(?:day|week|month|year)s?\s+from)\s+(?:today|tomorrow)`,
)

export const namesUnreadDate = (text: string): boolean => UNREAD_DATE.test(text)

/** Whether a text names a day other than today that isn't read. */
export const namesUnreadDay = (text: string): boolean => UNREAD_DAY.test(text) || namesForeignDay(text)
