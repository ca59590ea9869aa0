import { daysBetween, parseLocalDate, todayDateString } from '#shared/paths/index.ts'

/** Calendar days, so a day of 23 hours counts as one, too. */
export const daysFromToday = (date: string): number => daysBetween(todayDateString(), date)

/** Returns "Wed" for a day within the next week, "Jan 12" for a later one, and "Jan 12, 2027" if that is in another year. */
function farLabel(date: string, days: number): string {
  const year = date.slice(0, 4) === todayDateString().slice(0, 4) ? undefined : 'numeric'
  const options: Intl.DateTimeFormatOptions = days < 7 ? { weekday: 'short' } : { month: 'short', day: 'numeric', year }
  return parseLocalDate(date).toLocaleDateString('en-US', options)
}

const agoLabel = (days: number, past: boolean) => `${-days}d ${past ? 'ago' : 'overdue'}`

/** `past` is for past dates that are not overdue, such as those of finished tasks. */
export function relativeDateLabel(date: string | null | undefined, past = false): string {
  if (!date) return ''
  const days = daysFromToday(date)
  if (days < 0) return agoLabel(days, past)
  if (days < 2) return days === 0 ? 'Today' : 'Tomorrow'
  return farLabel(date, days)
}

/** Like `relativeDateLabel`, but in small letters, as rows show dates at their end. */
export function relativeDayLabel(date: string | null | undefined, past = false): string {
  if (!date) return ''
  const days = daysFromToday(date)
  if (days < -1) return agoLabel(days, past)
  if (days < 2) return ['yesterday', 'today', 'tomorrow'][days + 1]!
  const label = farLabel(date, days)
  return days < 7 ? label.toLowerCase() : label
}

export type DueBucket = 'none' | 'overdue' | 'today' | 'soon' | 'later'

export function dueBucketOf(date: string | null | undefined): DueBucket {
  if (!date) return 'none'
  const days = daysFromToday(date)
  if (days < 0) return 'overdue'
  if (days === 0) return 'today'
  return days < 3 ? 'soon' : 'later'
}
