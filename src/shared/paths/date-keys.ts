/** A date key is a local calendar date as YYYY-MM-DD; keys compare as text. */

export const WEEKDAY_NAMES = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'] as const

/** A day of 24 hours, which not every calendar day has. */
export const DAY_MS = 86_400_000

/**
 * Whether this many milliseconds have passed since `time`. A time in the future comes from a clock that was wrong then,
 * and nobody should wait for it.
 */
export function hasPassed(milliseconds: number, time: number): boolean {
  const age = Date.now() - time
  return age >= milliseconds || age < 0
}

const two = (value: number) => String(value).padStart(2, '0')

export function localDateKey(date: Date): string {
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}

/** Local midnight of a date key. */
export function parseLocalDate(key: string): Date {
  const [year = NaN, month = NaN, day = NaN] = key.split('-').map(Number)
  return new Date(year, month - 1, day)
}

export function todayDateString(): string {
  return localDateKey(new Date())
}

export function addDaysToDate(key: string, days: number): string {
  const date = parseLocalDate(key)
  // Adds calendar days, since a day doesn't always have 24 hours.
  date.setDate(date.getDate() + days)
  return localDateKey(date)
}

/** Negative when the second date is the earlier one. */
export function daysBetween(from: string, to: string): number {
  return Math.round((+parseLocalDate(to) - +parseLocalDate(from)) / DAY_MS)
}

export function dateFromToday(days: number): string {
  return addDaysToDate(todayDateString(), days)
}

export function weekdayIndex(name: string): number {
  return (WEEKDAY_NAMES as readonly string[]).indexOf(name.toLowerCase())
}
