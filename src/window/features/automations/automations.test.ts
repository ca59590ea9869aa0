import { afterEach, expect, test, vi } from 'vitest'
import { automationsService } from './automations-service.ts'
import { describeCronSchedule } from './describe-cron-schedule.ts'
import { formatRelativeRunTime } from './format-relative-run-time.ts'

afterEach(() => void vi.useRealTimers())

test.each([
  [59, 'just now'],
  [60, 'in 1m'],
  [-3600, '1h ago'],
  [5400, 'in 1h 30m'],
  [(2 * 24 + 5) * 3600, 'in 2d 5h'],
  [-26 * 3600, '1d ago'],
])('a run %i seconds from now is %j', (seconds, text) => {
  vi.useFakeTimers({ now: 1_800_000_000_900 })
  expect(formatRelativeRunTime(1_800_000_000 + seconds)).toBe(text)
})

test.each([
  ['0 0 * * *', 'Daily at 12:00 AM'],
  ['30 12 * * *', 'Daily at 12:30 PM'],
  ['0 8,20 * * *', 'Daily at 8:00 AM and 8:00 PM'],
  ['0 9 * * 1-5', 'Weekdays at 9:00 AM'],
  ['0 19 * * 0', 'Every Sunday at 7:00 PM'],
  ['0 * * * *', 'Every hour'],
  ['0 */4 * * *', 'Every 4 hours'],
  ...['15 * * * *', '0 9 1 * *', '0 9 * * 7', '0 9 * * 1,3', '0 * * * 1-5', '*/5 9 * * *', 'soon'].map((text) => [
    text,
    text,
  ]),
])('%s reads %j', (expression, text) => expect(describeCronSchedule(expression!)).toBe(text))

test('without a scheduler nothing runs, and the caller hears it', async () => {
  expect(await automationsService.runNow({}, 'a')).toEqual({ success: false, error: 'Automations unavailable' })
  expect(await automationsService.list({})).toEqual([])
})
