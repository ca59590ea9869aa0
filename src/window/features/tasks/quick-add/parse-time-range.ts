import { guessMeridiem, type Meridiem, type TaskTime } from '#shared/markdown/index.ts'
import { MARKER_END, PHRASE_END } from './typed-words.ts'

/** Null for a time that no clock shows. */
function toMinutesOfDay(hour: number, minute: number, meridiem: Meridiem | null): number | null {
  if (minute > 59) return null
  if (!meridiem) return hour <= 23 ? hour * 60 + minute : null
  if (hour < 1 || hour > 12) return null
  return ((hour % 12) + (meridiem === 'pm' ? 12 : 0)) * 60 + minute
}

const TIME = String.raw`(\d{1,2})(?::(\d{2}))?(?:\s*(am|pm))?`
const RANGE = new RegExp(String.raw`(?<!\S)((?:at|from)\s+)?${TIME}\s*(?:-|–|—|to|until)\s*${TIME}${MARKER_END}`, 'gi')
const POINT = new RegExp(String.raw`(?<!\S)(at\s+)?${TIME}(?:\s*o['’]clock)?${MARKER_END}`, 'gi')

const meridiemOf = (token: string | undefined) => (token ? (token.toLowerCase() as Meridiem) : null)

interface ClockTime {
  hour: number
  minute: number
  meridiem: Meridiem | null
}

const minutesOf = ({ hour, minute, meridiem }: ClockTime) => toMinutesOfDay(hour, minute, meridiem)

function rangeOf([, word, hour, minute, mark, endHour, endMinute, endMark]: RegExpExecArray): TaskTime | null {
  const start: ClockTime = { hour: Number(hour), minute: Number(minute ?? 0), meridiem: meridiemOf(mark) }
  const end: ClockTime = { hour: Number(endHour), minute: Number(endMinute ?? 0), meridiem: meridiemOf(endMark) }
  const isExplicit = Boolean(mark || endMark || minute || endMinute)
  if (!word && !isExplicit) return null
  if (end.meridiem && !start.meridiem) {
    start.meridiem = end.meridiem
    // "11-1pm" begins before noon.
    if (Number(minutesOf(start)) >= Number(minutesOf(end))) start.meridiem = end.meridiem === 'am' ? 'pm' : 'am'
  }
  if (!isExplicit) for (const time of [start, end]) time.meridiem ??= guessMeridiem(time.hour)
  const [from, to] = [minutesOf(start), minutesOf(end)]
  return from !== null && to !== null && to > from ? { start: from, end: to } : null
}

function pointOf([, word, hour, minute, mark]: RegExpExecArray): TaskTime | null {
  if (!word && !minute && !mark) return null
  const meridiem = meridiemOf(mark) ?? (minute ? null : guessMeridiem(Number(hour)))
  const start = toMinutesOfDay(Number(hour), Number(minute ?? 0), meridiem)
  return start === null ? null : { start, end: null }
}

const IS_EXPLICIT = /:|[ap]m$/i
const ENDS_PHRASE = new RegExp(`^${PHRASE_END}`, 'iu')

/** Finds a time that was typed in words, such as "from 6 to 7" or "at 3", and takes it out of the text. */
export function parseTimeRange(text: string): { rest: string; time: TaskTime | null } {
  const start = text.search(/\S/)
  for (const [pattern, read] of [[RANGE, rangeOf] as const, [POINT, pointOf] as const]) {
    for (const found of text.matchAll(pattern)) {
      const { index, 0: words } = found
      const behind = text.slice(index + words.length)
      // Bare hours may count something, unless the text begins with them.
      const time = index === start || IS_EXPLICIT.test(words) || ENDS_PHRASE.test(behind) ? read(found) : null
      if (time) return { rest: `${text.slice(0, index)} ${behind}`, time }
    }
  }
  return { rest: text, time: null }
}
