import { activeLanguage, dateFormat } from '#core/language/index.ts'
import { daysFromToday } from '#core/tasks/index.ts'
import { parseLocalDate } from '#shared/paths/index.ts'

const weekday = dateFormat({ weekday: 'short' })
const shortDay = dateFormat({ month: 'short', day: 'numeric' })
const dayOfYear = dateFormat({ month: 'short', day: 'numeric', year: 'numeric' })

/** Returns what a badge shows for a date with or without a time. */
export function formatDueBadgeLabel(text: string): string {
  const key = text.slice(0, 10)
  try {
    const date = parseLocalDate(key)
    if (Number.isNaN(+date)) return key
    const days = daysFromToday(key)
    if (Math.abs(days) < 2)
      return new Intl.RelativeTimeFormat(activeLanguage(), { numeric: 'auto' }).format(days, 'day')
    if (days > 1 && days < 8) return weekday(date)
    const isThisYear = date.getFullYear() === new Date().getFullYear()
    return (isThisYear ? shortDay : dayOfYear)(date)
  } catch (error) {
    console.warn('[taskMarkerHide] date formatting failed', error)
    return key
  }
}
