import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createTelemetryId, createUsagePing, createUsagePingScheduler, type PingResult } from './usage-ping.ts'

let folder: string
beforeEach(() => {
  folder = tempFolder()
})
afterEach(() => {
  vi.useRealTimers()
})

const known = '0E3B8A52-7C1D-4F6A-9B2E-5D4C3B2A1F00'

test.each([
  ['a stored id', `${known}\n`, true],
  ['one of version 0', known.replace('-4F', '-0F'), false],
  ['one of another variant', known.replace('-9B', '-CB'), false],
])('%s is kept or replaced', (_what, stored, kept) => {
  const file = join(folder, '.telemetry-id')
  writeFileSync(file, stored)
  const id = createTelemetryId(file)()
  expect(id === known).toBe(kept)
  expect(createTelemetryId(file)()).toBe(id)
  if (!kept) expect(readFileSync(file, 'utf8')).toBe(id)
})

test('a new id is for its owner alone', () => {
  const file = join(folder, 'new', '.telemetry-id')
  createTelemetryId(file)()
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('nothing is sent without an address or against the setting', async () => {
  const ping = (endpoint: string | undefined, enabled: boolean) =>
    createUsagePing({
      endpoint,
      version: '1.0.0',
      getSetting: ((key: string, fallback: unknown) =>
        key === 'privacy.telemetryEnabled' ? enabled : fallback) as never,
      getTelemetryId: () => {
        throw new Error('asked for the id')
      },
      isDark: async () => true,
    })()
  expect(await ping(undefined, true)).toBe('skipped')
  expect(await ping('http://127.0.0.1:9/', false)).toBe('skipped')
})

test('a ping is tried again after 1, 5 and 15 minutes, then when the user comes back, and once a day', async () => {
  vi.useFakeTimers({ now: new Date('2026-01-14T12:00:00Z') })
  const began = Date.now()
  const minutes: number[] = []
  let result: PingResult = 'failed'
  const scheduler = createUsagePingScheduler(async () => {
    minutes.push(Math.round((Date.now() - began) / 60_000))
    return result
  })
  scheduler.start()
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  expect(minutes).toEqual([0, 1, 6, 21])
  result = 'sent'
  scheduler.onActivity()
  await vi.advanceTimersByTimeAsync(30_000)
  scheduler.onActivity()
  await vi.advanceTimersByTimeAsync(30 * 60_000)
  scheduler.onActivity()
  expect(minutes).toEqual([0, 1, 6, 21, 60])
  await vi.advanceTimersByTimeAsync(23 * 60 * 60_000)
  expect(minutes).toEqual([0, 1, 6, 21, 60, 24 * 60])
  scheduler.stop()
  await vi.advanceTimersByTimeAsync(48 * 60 * 60_000)
  expect(minutes).toHaveLength(6)
})
