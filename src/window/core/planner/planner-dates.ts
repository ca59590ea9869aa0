import { dateFormat } from '../language/index.ts'
import { END_OF_DAY } from '#shared/markdown/index.ts'
import { addDaysToDate, daysBetween, localDateKey, parseLocalDate } from '#shared/paths/index.ts'

export type WeekStart = 'monday' | 'sunday'

const shortWeekday = dateFormat({ weekday: 'short' })
const shortMonth = dateFormat({ month: 'short' })
const longDay = dateFormat({ weekday: 'long', month: 'long', day: 'numeric' })

/** The first day of the date's week. */
export function weekStartDate(date: string, weekStart: WeekStart): string {
  const day = parseLocalDate(date).getDay()
  return addDaysToDate(date, weekStart === 'sunday' ? -day : -((day + 6) % 7))
}

export const isWeekendDay = (date: string): boolean => parseLocalDate(date).getDay() % 6 === 0

export function weekDates(first: string, showWeekends = true): string[] {
  const dates = Array.from({ length: 7 }, (_, day) => addDaysToDate(first, day))
  return showWeekends ? dates : dates.filter((date) => !isWeekendDay(date))
}

export const weekdayShort = (date: string): string => shortWeekday(parseLocalDate(date))

/** Such as "Wednesday, March 5". */
export const longDayLabel = (date: string): string => longDay(parseLocalDate(date))

/** Such as "Mar 3 - 9, 2025" and "Mar 31 - Apr 6, 2025". */
export function weekRangeLabel(dates: readonly string[]): string {
  const first = parseLocalDate(dates[0]!)
  const last = parseLocalDate(dates.at(-1)!)
  const isOneMonth = localDateKey(first).slice(0, 7) === localDateKey(last).slice(0, 7)
  const end = `${isOneMonth ? '' : `${shortMonth(last)} `}${last.getDate()}`
  return `${shortMonth(first)} ${first.getDate()} - ${end}, ${last.getFullYear()}`
}

/**
 * Returns the minutes on the local clock, which on some days differ from the time since midnight. Times on later days
 * return more than a day's minutes.
 */
export function minutesIntoDay(time: string | number, date: string): number {
  const moment = new Date(Math.round(+new Date(time) / 60_000) * 60_000)
  return daysBetween(date, localDateKey(moment)) * END_OF_DAY + moment.getHours() * 60 + moment.getMinutes()
}
