import { afterEach, expect, test, vi } from 'vitest'
import { formatHoursOrDaysAgo, formatJustNowOrTime, formatRelativeShort } from './relative-times.ts'

afterEach(() => void vi.useRealTimers())

const SECOND = 1000
const HOUR = 3600 * SECOND

test.each([
  [formatHoursOrDaysAgo, 0.5 * HOUR, '1h ago'],
  [formatHoursOrDaysAgo, 36 * HOUR, '2d ago'],
  [formatJustNowOrTime, 59 * SECOND, 'just now'],
  [formatJustNowOrTime, 90 * SECOND, '2m ago'],
  [formatJustNowOrTime, 2 * HOUR, '10:30 AM'],
  [formatRelativeShort, 40 * SECOND, '1m ago'],
  [formatRelativeShort, 2 * HOUR, '2h ago'],
  [formatRelativeShort, 10 * 24 * HOUR, 'May 5, 12:30 PM'],
])('%o of %i ms ago is %s', (format, age, text) => {
  vi.useFakeTimers({ now: new Date(2024, 4, 15, 12, 30) })
  expect(format(Date.now() - age)).toBe(text)
})
