import { daysFromToday } from '#core/tasks/index.ts'
import { parseLocalDate } from '#shared/paths/index.ts'

/** "yesterday", "today" and "tomorrow", in the language of the other dates. */
const nearDays = new Intl.RelativeTimeFormat(undefined, { numeric: 'auto' })

/** Returns what a badge shows for a date with or without a time. */
export function formatDueBadgeLabel(text: string): string {
  const key = text.slice(0, 10)
  try {
    const date = parseLocalDate(key)
    if (Number.isNaN(+date)) return key
    const days = daysFromToday(key)
    if (Math.abs(days) < 2) return nearDays.format(days, 'day')
    if (days > 1 && days < 8) return date.toLocaleDateString(undefined, { weekday: 'short' })
    const isThisYear = date.getFullYear() === new Date().getFullYear()
    return date.toLocaleDateString(undefined, {
      month: 'short',
      day: 'numeric',
      ...(!isThisYear && { year: 'numeric' }),
    })
  } catch (error) {
    console.warn('[taskMarkerHide] date formatting failed', error)
    return key
  }
}
