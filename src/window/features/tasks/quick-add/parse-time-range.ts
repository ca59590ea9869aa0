import type { PlannerTimeFormat } from '#core/planner/index.ts'
import { guessMeridiem, type Meridiem, type TaskTime } from '#shared/markdown/index.ts'
import { inOneWidth } from '#shared/search/index.ts'
import { MARKER_END, PHRASE_END } from './typed-words.ts'

/** Null for a time that no clock shows. */
function toMinutesOfDay(hour: number, minute: number, meridiem: Meridiem | null): number | null {
  if (minute > 59) return null
  if (!meridiem) return hour <= 23 ? hour * 60 + minute : null
  if (hour < 1 || hour > 12) return null
  return ((hour % 12) + (meridiem === 'pm' ? 12 : 0)) * 60 + minute
}

const TIME = String.raw`(\d{1,2})(?:(?::|\.(?=\d{2}\s*[ap]\.?m))(\d{2}))?(?:\s*([ap]m|[ap]\.m\.?))?`

/** "Um 15:30 Uhr", "a las 15:30" */
const FOREIGN_AT = String.raw`(?:(?:um|à|a\s+las?)\s+(?=\d{1,2}:))?`
const RANGE = new RegExp(
  String.raw`(?<!\S)(?:((?:at|from|@)\s+)|(?:von|de)\s+)?${TIME}\s*(?:-|–|—|to|until|till|bis|à|a)\s*${TIME}(?:\s*Uhr)?${MARKER_END}`,
  'gi',
)
const POINT = new RegExp(
  String.raw`(?<!\S)((?:at|@)\s+)?${FOREIGN_AT}${TIME}(?:\s*(?:o['’]clock|Uhr))?${MARKER_END}`,
  'gi',
)

/** "The 3pm meeting", "tomorrow's 10am", "between 2 and 4pm": the task itself isn't at that time. */
const NAMES_ANOTHER =
  /(?:(?<!\S)(?:the|an?|my|our|your|his|her|their|this|cancel|move|reschedule)|(?:day|tomorrow)['’]s|\d\s+(?:and|or))\s+$/i
/** "Bo's 9:30 email", but not "party at Bo's 9:30" */
const MAY_NAME_ANOTHER = /(?:(?<!\S)(?:for|if)|['’]s?)\s+$/i

/** "Move the meeting from 3 to 4", "upgrade from 3 to 4" */
const CHANGES = /^\s*(?:change|lower|move|raise|reduce|reschedule|shift|switch|turn|upgrade)\s/i

/** "10am PT", "15:00 UTC" */
const ZONE = /(?::\d{2}|[AaPp]\.?[Mm]\.?)\s+(?:UTC|GMT|BST|IST|JST|CES?T|AE[SD]T|[CEMP][SD]?T)(?!\p{L})/u

/** "By 5pm", "between 2pm and 4pm", "at 8am and 8pm": these words say more than the time. */
const LEADS_TO =
  /(?<!\S)(?:by|before|after|around|about|for|from|until|till|between|since|than|to|ab|bis|von|vor|nach|gegen|avant|après|vers|dès|de|jusqu['’]à|las)\s+$/i
const GOES_ON =
  /^\s*(?:,|[-–—&/+]|and|or|to|until|till|und|et|y)\s*(?:(?:and|at)\s+)?(?:\d{1,2}(?::\d{2}|\s*[ap]\.?m|(?!\S))|noon|midnight)/i

/** Of the same length as "12pm". */
const NOON = new RegExp(String.raw`(?<=(?<!\S)(?:at|from|to|until)\s+|\d\s*[-–—]\s*)noon${MARKER_END}`, 'gi')

/** "Tonight", "this morning", "at 6 in the morning", and the first word of "Morning run" */
const IS_ABOUT_TIME = String.raw`(?<=tonight|(?:this|every(?:\s+other)?|tomorrow|\d(?:\s+o['’]clock)?\s+in\s+the)\s+\p{L}+|^\s*\p{L}+)`

/** "Every morning", but not "swap the morning shift" */
const PART_OF_DAY = new RegExp(
  String.raw`(?<!\S)(?:(morning)|afternoon|(evening|(?:to)?night))(?:${IS_ABOUT_TIME}|${PHRASE_END})${MARKER_END}`,
  'iu',
)

type PartOfDay = 'morning' | 'afternoon' | 'night'

/** Nobody dines in the morning. */
const HABITS: [habit: RegExp, part: PartOfDay][] = [
  [
    /(?<!\p{L})(?:breakfast|(?<=^ {0,3})wake|(?:wake|get)\s+(?:\p{L}+\s+)?up(?=\s+(?:early|tomorrow|at\s+\d|\d)))(?!\p{L})/iu,
    'morning',
  ],
  [/(?<!\p{L}|\b(?:for|about|after|before|the)\s)(?:dinner|supper)(?!\p{L})/iu, 'afternoon'],
  [/(?<!\p{L})(?:to\s+bed|bedtime)(?!\p{L})/iu, 'night'],
]

/** Returns the part of the day that is named in words, as in "call Eva tonight at 8". */
function partOfDay(text: string): PartOfDay | null {
  const named = PART_OF_DAY.exec(text)
  return named && (named[1] ? 'morning' : named[2] ? 'night' : 'afternoon')
}

interface Context {
  part: PartOfDay | null
  clock: PlannerTimeFormat
}

interface ClockTime {
  hour: number
  minute: number
  meridiem: Meridiem | null
  /** "3:15", but not "03:15" */
  isShort: boolean
}

const clockTime = (hour = '', minute = '0', mark?: string): ClockTime => ({
  hour: Number(hour),
  minute: Number(minute),
  meridiem: mark ? (/^a/i.test(mark) ? 'am' : 'pm') : null,
  isShort: !hour.startsWith('0'),
})

/** Many get up at 6:30, few at 3:15. */
const FIRST_HOUR_OF_DAY = 6

/** For an hour without "am" or "pm". With minutes, it is read as the user's clock shows it. */
function meridiemFor({ hour, isShort }: ClockTime, { part, clock }: Context, isBare: boolean): Meridiem | null {
  if (part && hour > 0 && hour < 12) return part === 'morning' ? 'am' : 'pm'
  return isBare || (clock === '12h' && isShort && hour < FIRST_HOUR_OF_DAY) ? guessMeridiem(hour) : null
}

/** "Tonight at 1" is tomorrow, and "John 3:16" no time. On a clock of 24 hours, "3:15" may be in the afternoon. */
function isUnclear({ hour, minute, meridiem, isShort }: ClockTime, { part, clock }: Context, isBare: boolean): boolean {
  if (meridiem) return false
  if (part) return part === 'night' && (hour === 12 || hour < 5)
  return !isBare && isShort && hour < FIRST_HOUR_OF_DAY && (clock === '24h' || minute % 5 > 0)
}

const minutesOf = ({ hour, minute, meridiem }: ClockTime) => toMinutesOfDay(hour, minute, meridiem)

const HALF_A_DAY = 720

function rangeOf(found: RegExpExecArray, context: Context): TaskTime | null {
  const [, word, hour, minute, mark, endHour, endMinute, endMark] = found
  const start = clockTime(hour, minute, mark)
  const end = clockTime(endHour, endMinute, endMark)
  const isExplicit = Boolean(mark || endMark || minute || endMinute)
  if ((!word && !isExplicit) || (CHANGES.test(found.input) && /\sto\s/i.test(found[0]))) return null
  if (end.meridiem && !start.meridiem) {
    start.meridiem = end.meridiem
    // "11-1pm" begins before noon.
    if (Number(minutesOf(start)) >= Number(minutesOf(end))) start.meridiem = end.meridiem === 'am' ? 'pm' : 'am'
  }
  if (isUnclear(start, context, !isExplicit)) return null
  start.meridiem ??= meridiemFor(start, context, !isExplicit)
  end.meridiem ??= meridiemFor(end, context, !isExplicit)
  const [from, to] = [minutesOf(start), minutesOf(end)]
  if (from === null || to === null) return null
  // "12:30-1:30", and "this morning from 11 to 1", end after noon.
  const isLater = to <= from && to < HALF_A_DAY && !endMark
  const last = isLater ? to + HALF_A_DAY : to
  return last > from ? { start: from, end: last } : null
}

function pointOf([, word, hour, minute, mark]: RegExpExecArray, context: Context): TaskTime | null {
  if (!word && !minute && !mark) return null
  const time = clockTime(hour, minute, mark)
  if (isUnclear(time, context, !minute)) return null
  time.meridiem ??= meridiemFor(time, context, !minute)
  const start = minutesOf(time)
  return start === null ? null : { start, end: null }
}

/** "3:15" may be something else, as "3" may. */
const IS_EXPLICIT = /(?:\d\d|[06-9]):|[ap]\.?m\.?$/i
const ENDS_PHRASE = new RegExp(`^${PHRASE_END}`, 'iu')

/**
 * Finds a time that was typed in words, such as "from 6 to 7" or "at 3", and takes it out of the text, unless words around
 * it need it. `typed` is what the user wrote, from which other words may have been taken out already.
 */
export function parseTimeRange(
  text: string,
  typed = text,
  clock: PlannerTimeFormat = '24h',
): { rest: string; time: TaskTime | null } {
  if (ZONE.test(text)) return { rest: text, time: null }
  const start = text.search(/\S/)
  const habit = HABITS.find(([words]) => words.test(typed))?.[1] ?? null
  const context = { part: partOfDay(typed) ?? partOfDay(text) ?? habit, clock }
  const plain = inOneWidth(text).replace(NOON, '12pm')
  for (const [pattern, read] of [[RANGE, rangeOf] as const, [POINT, pointOf] as const]) {
    for (const found of plain.matchAll(pattern)) {
      const { index, 0: words, 1: at } = found
      const [before, behind] = [text.slice(0, index), text.slice(index + words.length)]
      const endsPhrase = ENDS_PHRASE.test(behind)
      if (!at && (NAMES_ANOTHER.test(before) || (!endsPhrase && MAY_NAME_ANOTHER.test(before)))) continue
      // Bare hours may count something, unless the text begins with them.
      const time = index === start || IS_EXPLICIT.test(words) || endsPhrase ? read(found, context) : null
      if (!time) continue
      const isNeeded = (!at && LEADS_TO.test(before)) || GOES_ON.test(behind)
      return { rest: isNeeded ? text : `${before} ${behind}`, time }
    }
  }
  return { rest: text, time: null }
}
