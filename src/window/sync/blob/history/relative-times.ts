import { dateFormat } from '#core/language/index.ts'
import { DAY_MS } from '#shared/paths/index.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

const rounded = (age: number, unit: number, atLeast = 0) => Math.max(atLeast, Math.round(age / unit))

/** For what is kept for days. */
export function formatHoursOrDaysAgo(time: number): string {
  const age = Date.now() - time
  return age < DAY_MS ? `${rounded(age, HOUR_MS, 1)}h ago` : `${rounded(age, DAY_MS)}d ago`
}

/** For a list by days. */
export function formatJustNowOrTime(time: number): string {
  const age = Date.now() - time
  if (age < MINUTE_MS) return 'just now'
  if (age < HOUR_MS) return `${rounded(age, MINUTE_MS)}m ago`
  return new Date(time).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
}

const dayAndTime = dateFormat({ month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' })

export function formatRelativeShort(time: number): string {
  const age = Date.now() - time
  if (age < HOUR_MS) return `${rounded(age, MINUTE_MS, 1)}m ago`
  if (age < DAY_MS) return `${rounded(age, HOUR_MS)}h ago`
  if (age < 7 * DAY_MS) return `${rounded(age, DAY_MS)}d ago`
  return dayAndTime(time)
}
