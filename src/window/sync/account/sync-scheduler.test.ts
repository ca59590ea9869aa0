import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SyncRunTrigger } from '#shared/sync/service/index.ts'
import { createReconnectCatchup } from './reconnect-catchup.ts'
import { createSyncScheduler } from './sync-scheduler.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function scheduler() {
  const runs: SyncRunTrigger[] = []
  let end = () => {}
  const made = createSyncScheduler()
  made.setExecutor((_signal, source) => {
    runs.push(source)
    return new Promise((resolve, reject) => (end = () => (source === 'manual' ? reject(new Error()) : resolve(null))))
  })
  const finish = async () => {
    end()
    await vi.advanceTimersByTimeAsync(0)
  }
  return { ...made, runs, finish }
}

test('a burst leads to one sync, after the delay of what came last', async () => {
  const { trigger, runs } = scheduler()
  for (const source of ['file-change', 'file-change', 'ws-ping'] as const) {
    trigger(source)
    vi.advanceTimersByTime(400)
  }
  expect(runs).toEqual([])
  vi.advanceTimersByTime(100)
  expect(runs).toEqual(['ws-ping'])
})

test('one sync follows what came during another, and a pause follows both', async () => {
  const { trigger, runs, finish, getState, cancelPending } = scheduler()
  trigger('manual')
  expect(runs).toEqual(['manual'])
  trigger('startup')
  trigger('app-resume')
  await finish()
  expect(runs).toEqual(['manual', 'app-resume'])

  await finish()
  expect(getState()).toBe('cooldown')
  trigger('window-focus')
  trigger('startup')
  vi.advanceTimersByTime(4999)
  expect(runs).toHaveLength(2)
  vi.advanceTimersByTime(1)
  expect(runs).toEqual(['manual', 'app-resume', 'startup'])

  trigger('manual')
  cancelPending()
  await finish()
  expect(getState()).toBe('cooldown')
  vi.advanceTimersByTime(5000)
  expect(getState()).toBe('idle')
  trigger('window-focus')
  expect(runs).toHaveLength(3)
})

test('a live connection that gives up again and again asks for one sync until that has ended', () => {
  const catchup = createReconnectCatchup()
  const [setExhausted, scheduleHttpCatchup] = [vi.fn(), vi.fn()]
  const giveUp = (at: number) => catchup.onReconnectExhausted({ now: () => at, setExhausted, scheduleHttpCatchup })
  expect([giveUp(1), giveUp(2)]).toEqual([true, false])
  catchup.completeHttpCatchup()
  expect(giveUp(3)).toBe(true)
  expect(setExhausted.mock.calls).toEqual([[1], [3]])
  expect(scheduleHttpCatchup).toHaveBeenCalledTimes(2)
})
