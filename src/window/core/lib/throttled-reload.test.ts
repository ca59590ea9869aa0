import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { throttledReload } from './throttled-reload.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('ten changes within a second are one more load', async () => {
  const loads: number[] = []
  const start = Date.now()
  const reload = throttledReload(() => loads.push(Date.now() - start), { pause: 100, every: 1000 })
  for (let count = 0; count < 10; count++) {
    reload.request()
    await vi.advanceTimersByTimeAsync(90)
  }
  await vi.advanceTimersByTimeAsync(5000)
  reload.request()
  reload.cancel()
  vi.advanceTimersByTime(5000)
  expect(loads).toEqual([100, 1100])
})

test('a long load is followed by a longer rest, and never runs beside another', async () => {
  const loads: number[] = []
  const start = Date.now()
  const load = () => (loads.push(Date.now() - start), new Promise((resolve) => setTimeout(resolve, 2000)))
  const reload = throttledReload(load, { every: 1000 })
  for (let count = 0; count < 130; count++) {
    reload.request()
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(loads).toEqual([0, 12_000])
})
