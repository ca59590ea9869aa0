const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
const MONTHS = 'January February March April May June July August September October November December'.split(' ')
const DAY_MS = 86_400_000

const TOKENS =
  /\[([^\]]{1,200})\]|YYYY|YY|MMMM|MMM|MM|Mo|M|DDDD|DDD|DD|Do|D|dddd|ddd|dd|d|HH|H|hh|h|mm|m|ss|s|SSS|A|a|ZZ|Z|X|x|Wo|WW|W/g

const padded = (value: number, width = 2) => String(value).padStart(width, '0')

function ordinal(value: number): string {
  const ending = { 1: 'st', 2: 'nd', 3: 'rd' }[value % 10]
  return value + (ending && Math.floor((value % 100) / 10) !== 1 ? ending : 'th')
}

/** Returns the week by ISO 8601: weeks begin on Monday, and the first one contains 4 January. */
function weekNumber(date: Date): number {
  const day = new Date(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()))
  day.setUTCDate(day.getUTCDate() + 4 - (day.getUTCDay() || 7))
  return 1 + Math.round((+day - Date.UTC(day.getUTCFullYear(), 0, 4)) / (7 * DAY_MS))
}

/** Counts calendar days, since a day doesn't always have 24 hours. */
const dayOfYear = (date: Date) =>
  (Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) - Date.UTC(date.getFullYear(), 0, 0)) / DAY_MS

function utcOffset(date: Date, separator: string): string {
  const minutes = -date.getTimezoneOffset()
  const [hours, rest] = [Math.floor(Math.abs(minutes) / 60), Math.abs(minutes) % 60]
  return (minutes < 0 ? '-' : '+') + padded(hours) + separator + padded(rest)
}

const WRITERS: Record<string, (date: Date) => string | number> = {
  YYYY: (date) => date.getFullYear(),
  YY: (date) => String(date.getFullYear()).slice(-2),
  MMMM: (date) => MONTHS[date.getMonth()]!,
  MMM: (date) => MONTHS[date.getMonth()]!.slice(0, 3),
  MM: (date) => padded(date.getMonth() + 1),
  Mo: (date) => ordinal(date.getMonth() + 1),
  M: (date) => date.getMonth() + 1,
  DDDD: (date) => padded(dayOfYear(date), 3),
  DDD: dayOfYear,
  DD: (date) => padded(date.getDate()),
  Do: (date) => ordinal(date.getDate()),
  D: (date) => date.getDate(),
  dddd: (date) => WEEKDAYS[date.getDay()]!,
  ddd: (date) => WEEKDAYS[date.getDay()]!.slice(0, 3),
  dd: (date) => WEEKDAYS[date.getDay()]!.slice(0, 2),
  d: (date) => date.getDay(),
  HH: (date) => padded(date.getHours()),
  H: (date) => date.getHours(),
  hh: (date) => padded(date.getHours() % 12 || 12),
  h: (date) => date.getHours() % 12 || 12,
  mm: (date) => padded(date.getMinutes()),
  m: (date) => date.getMinutes(),
  ss: (date) => padded(date.getSeconds()),
  s: (date) => date.getSeconds(),
  SSS: (date) => padded(date.getMilliseconds(), 3),
  A: (date) => (date.getHours() < 12 ? 'AM' : 'PM'),
  a: (date) => (date.getHours() < 12 ? 'am' : 'pm'),
  Z: (date) => utcOffset(date, ':'),
  ZZ: (date) => utcOffset(date, ''),
  X: (date) => Math.floor(+date / 1000),
  x: (date) => +date,
  Wo: (date) => ordinal(weekNumber(date)),
  WW: (date) => padded(weekNumber(date)),
  W: weekNumber,
}

/** In local time, with English names whatever the language of the window. */
export const formatTemplateDate = (date: Date, format: string): string =>
  format.replace(TOKENS, (token, literal?: string) => literal ?? String(WRITERS[token]!(date)))

/** A text that does not fit the format is read as the platform reads dates. */
export function parseTemplateDate(text: string, format: string): Date {
  const tokens: string[] = []
  const pattern = format
    .split(/(YYYY|YY|MM|DD|HH|hh|mm|ss)/)
    .map((part, index) => {
      if (index % 2 === 0) return part.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
      tokens.push(part)
      return part === 'YYYY' ? '(\\d{4})' : '(\\d{2})'
    })
    .join('')
  const found = new RegExp(`^${pattern}$`).exec(text)
  if (!found) return new Date(text)
  const given = Object.fromEntries(tokens.map((token, index) => [token, Number(found[index + 1])]))
  const year = given.YYYY ?? (given.YY === undefined ? new Date().getFullYear() : 2000 + given.YY)
  const date = new Date(2000, 0, 1)
  // The constructor takes the years below 100 for those of the last century.
  date.setFullYear(year, (given.MM ?? 1) - 1, given.DD ?? 1)
  date.setHours(given.HH ?? given.hh ?? 0, given.mm ?? 0, given.ss ?? 0)
  return date
}

const DURATION =
  /^P(?:([+-]?\d+)Y)?(?:([+-]?\d+)M)?(?:([+-]?\d+)D)?(?:T(?:([+-]?\d+)H)?(?:([+-]?\d+)M)?(?:([+-]?\d+)S)?)?$/

/** Adds days, or a duration as in "P1M" or "PT-90M"; any other text adds nothing. */
export function addTemplateDuration(date: Date, offset: number | string): Date {
  const moved = new Date(date)
  if (typeof offset === 'number') {
    moved.setDate(moved.getDate() + offset)
    return moved
  }
  const [years, months, days, hours, minutes, seconds] = (DURATION.exec(offset) ?? []).slice(1).map(Number)
  if (years) moved.setFullYear(moved.getFullYear() + years)
  if (months) moved.setMonth(moved.getMonth() + months)
  if (days) moved.setDate(moved.getDate() + days)
  if (hours) moved.setHours(moved.getHours() + hours)
  if (minutes) moved.setMinutes(moved.getMinutes() + minutes)
  if (seconds) moved.setSeconds(moved.getSeconds() + seconds)
  return moved
}
