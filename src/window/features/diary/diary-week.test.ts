import { expect, test } from 'vitest'
import { formatWeekRange, mondayOf, weekDays } from './diary-week.ts'

test.each([
  ['2026-01-11', 'Jan 5 - 11, 2026'],
  ['2026-01-26', 'Jan 26 - Feb 1, 2026'],
  ['2026-01-01', 'Dec 29 - Jan 4, 2026'],
])('%s lies in the week %s', (date, range) => {
  const monday = mondayOf(date)
  expect(formatWeekRange(monday)).toBe(range)
  expect(weekDays(monday, '', new Map(), new Map()).map(({ dayShort }) => dayShort)[0]).toBe('Mon')
})
