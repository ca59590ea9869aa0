import { afterEach, expect, test, vi } from 'vitest'
import { automationsService } from './automations-service.ts'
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

test('without a scheduler nothing runs, and the caller hears it', async () => {
  expect(await automationsService.runNow({}, 'a')).toEqual({ success: false, error: 'Automations unavailable' })
  expect(await automationsService.list({})).toEqual([])
})
