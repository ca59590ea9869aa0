import { expect, test } from 'vitest'
import { firstOccurrence } from './repeat-text.ts'

// A Sunday.
test.each([
  ['every day', '2026-12-27'],
  ['every month', '2026-12-27'],
  ['every weekday', '2026-12-28'],
  ['every 2 weeks on Monday', '2026-12-28'],
  ['every month on the 1st', '2027-01-01'],
  ['every now and then', null],
])('%j begins on %s', (rule, date) => expect(firstOccurrence(rule, '2026-12-27')).toBe(date))
