import { dateFormat } from '#core/language/index.ts'
import { getNextDayOfWeekStr } from '#shared/markdown/index.ts'
import { addDaysToDate, localDateKey, parseLocalDate } from '#shared/paths/index.ts'

const shortDay = dateFormat({ weekday: 'short', month: 'short', day: 'numeric' })

export interface QuickDay {
  label: string
  date: string
  /** "sat, jun 14" */
  note: string
}

export function quickDays(now = new Date()): QuickDay[] {
  const today = localDateKey(now)
  const days: [label: string, date: string][] = [
    ['Today', today],
    ['Tomorrow', addDaysToDate(today, 1)],
    ['This Saturday', getNextDayOfWeekStr('saturday', now)],
    ['Next Monday', getNextDayOfWeekStr('monday', now)],
  ]
  return days.map(([label, date]) => ({
    label,
    date,
    note: shortDay(parseLocalDate(date)).toLocaleLowerCase(),
  }))
}

export const MONDAY_WEEKDAY_LETTERS = ['M', 'T', 'W', 'T', 'F', 'S', 'S']

/** The days of a month for a grid of weeks, with nulls before the first. */
export function monthCells(today: string): (string | null)[] {
  const first = `${today.slice(0, 8)}01`
  const { length: blanks } = { length: (parseLocalDate(first).getDay() + 6) % 7 }
  const [year, month] = first.split('-').map(Number)
  const days = new Date(year!, month!, 0).getDate()
  const dates = Array.from({ length: days }, (_, day) => addDaysToDate(first, day))
  return [...Array.from({ length: blanks }, () => null), ...dates]
}
