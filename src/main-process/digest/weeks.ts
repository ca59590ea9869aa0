import { DAY_MS } from '#shared/paths/index.ts'

export const WEEK = 7 * DAY_MS

export interface Week {
  start: number
  /** The last millisecond. */
  end: number
}

/** The week from Monday to Sunday that holds the moment, or one so many weeks earlier. */
export function weekOf(now: Date, weeksAgo = 0): Week {
  const monday = now.getDate() - ((now.getDay() + 6) % 7) - 7 * weeksAgo
  const dayOfMonth = (day: number) => new Date(now.getFullYear(), now.getMonth(), day).getTime()
  return { start: dayOfMonth(monday), end: dayOfMonth(monday + 7) - 1 }
}

/** Names a week for the automatic digest; it runs from Sunday to Saturday and only has to stay the same within it. */
export function digestWeekKey(now = new Date()): string {
  const year = now.getFullYear()
  const fourth = new Date(year, 0, 4)
  const days = Math.floor((now.getTime() - fourth.getTime()) / DAY_MS)
  const week = Math.ceil((days + fourth.getDay() + 1) / 7)
  return `${year}-W${String(week).padStart(2, '0')}`
}
