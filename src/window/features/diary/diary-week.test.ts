import { expect, test } from 'vitest'
import { formatWeekRange, startOfWeekMonday, weekDays } from './diary-week.ts'

test.each([
  [new Date(2026, 0, 11, 23), 'Jan 5 - 11, 2026'],
  [new Date(2026, 0, 26), 'Jan 26 - Feb 1, 2026'],
  [new Date(2026, 0, 1), 'Dec 29 - Jan 4, 2026'],
])('%s lies in the week %s', (date, range) => {
  const start = startOfWeekMonday(date)
  expect(formatWeekRange(start)).toBe(range)
  expect(weekDays(start, '', new Map(), new Map()).map(({ dayShort }) => dayShort)[0]).toBe('Mon')
})
