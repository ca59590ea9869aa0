import { expect, test } from 'vitest'
import { getMissedRuns, getNextRun, validateCron } from './cron-expression.ts'

/** A Friday. */
const from = new Date(2024, 0, 5, 9, 0, 30)
const next = (expression: string, start = from) => {
  const date = getNextRun(expression, start)
  return [date.getFullYear(), date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes()].join(' ')
}

test.each([
  ['0 9 * * 1-5', '2024 1 8 9 0'],
  ['0 9 * * *', '2024 1 6 9 0'],
  ['*/15 * * * *', '2024 1 5 9 15'],
  ['10-20/5 10 * * *', '2024 1 5 10 10'],
  ['55-58/5,x 9 * * *', '2024 1 5 9 55'],
  ['0 8,20 * * *', '2024 1 5 20 0'],
  // The day of the month and the weekday must both match.
  ['0 0 13 * 5', '2024 9 13 0 0'],
  ['0 0 29 2 0', '2032 2 29 0 0'],
  ['59 23 31 12 *', '2024 12 31 23 59'],
])('%s next runs at %s', (expression, expected) => expect(next(expression)).toBe(expected))

test('the end of a range before a step is not read', () => {
  const runs = getMissedRuns('10-20/5 9 * * *', +from, +new Date(2024, 0, 5, 10))
  expect(runs.map((run) => run.getMinutes())).toEqual([10, 15, 20, 25, 30, 35, 40, 45, 50, 55])
})

test.each([
  ['0 12 * *', 'Error: Invalid cron expression: expected 5 fields, got 4'],
  ['0 0 * * 7', 'Error: No matching time found within one year for: 0 0 * * 7'],
  ['0 0 31 2 *', 'Error: No matching time found within one year for: 0 0 31 2 *'],
  ['*/0 * * * *', expect.stringContaining('must be at least 1')],
])('%s is refused', (expression, error) => expect(validateCron(expression)).toEqual({ valid: false, error }))

test('an hour that the clocks leave out has no run, and one that comes twice has one', () => {
  const zone = process.env.TZ
  process.env.TZ = 'Europe/Berlin'
  try {
    expect(next('30 2 * * *', new Date(2024, 2, 30, 12))).toBe('2024 4 1 2 30')
    const second = new Date('2024-10-27T02:30:00+01:00')
    expect(next('30 2 * * *', second)).toBe('2024 10 28 2 30')
  } finally {
    if (zone === undefined) delete process.env.TZ
    else process.env.TZ = zone
  }
})
