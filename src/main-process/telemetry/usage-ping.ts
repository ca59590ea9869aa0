import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { DAY_MS, hasPassed } from '#shared/paths/index.ts'
import { fetchService } from '../fetch-service.ts'
import type { GetSetting } from '../settings/index.ts'

const TIMEOUT = 10_000
const ID = /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i

/** The random id of this installation, made when it is first needed and kept in a file. */
export function createTelemetryId(file: string): () => string {
  let id: string | undefined
  let isStored = false

  function readStored(): string | undefined {
    try {
      const stored = existsSync(file) ? readFileSync(file, 'utf8').trim() : ''
      return ID.test(stored) ? stored : undefined
    } catch (error) {
      console.warn('[telemetry] failed to read telemetry id file', error)
      return undefined
    }
  }

  return () => {
    if (id && isStored) return id
    const stored = id ? undefined : readStored()
    if (stored) {
      isStored = true
      return (id = stored)
    }
    id ??= randomUUID()
    try {
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, id, { mode: 0o600 })
      isStored = true
    } catch (error) {
      console.warn('[Telemetry] Failed to persist ID:', error)
    }
    return id
  }
}

export type PingResult = 'sent' | 'failed' | 'skipped'

export interface UsagePingOptions {
  /** Without one nothing is sent. */
  endpoint: string | undefined
  version: string
  getSetting: GetSetting
  getTelemetryId(): string
  isDark(): Promise<boolean>
}

export const createUsagePing =
  ({ endpoint, version, getSetting, getTelemetryId, isDark }: UsagePingOptions) =>
  async (): Promise<PingResult> => {
    if (!endpoint || !getSetting('privacy.telemetryEnabled', true)) return 'skipped'
    const theme = getSetting('appearance.theme', 'dark')
    const shownTheme = async () => ((await isDark()) ? 'dark' : 'light')
    const body = {
      id: getTelemetryId(),
      version,
      platform: process.platform,
      theme: theme === 'system' ? await shownTheme() : theme,
      accentColor: getSetting('appearance.accentColor', 'orange'),
    }
    try {
      const response = await fetchService(new URL('/', endpoint), {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(TIMEOUT),
      })
      await response.body?.cancel()
      if (response.ok) return 'sent'
      console.warn('[Telemetry] Server responded with', response.status)
    } catch (error) {
      console.warn('[Telemetry] Ping failed (offline?):', error)
    }
    return 'failed'
  }

const RETRIES = [60_000, 300_000, 900_000]
const SHORTEST_GAP = 60_000

const formatter = new Intl.DateTimeFormat('en-CA', {
  timeZone: 'America/Edmonton',
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
})
/** Days are counted in one time zone for everybody. */
const today = () => formatter.format(new Date())

/** Pings once a day at least, sooner when the user comes back, and a few times again after a failure. */
export function createUsagePingScheduler(ping: () => Promise<PingResult>) {
  let running = false
  let inFlight = false
  let lastSentDay = ''
  let lastAttemptAt = -Infinity
  let retryIndex = 0
  let retryTimer: NodeJS.Timeout | undefined
  let dailyTimer: NodeJS.Timeout | undefined

  async function attempt(forced: boolean): Promise<void> {
    if (!running || inFlight || !hasPassed(SHORTEST_GAP, lastAttemptAt)) return
    if (!forced && lastSentDay === today()) return
    clearTimeout(retryTimer)
    inFlight = true
    lastAttemptAt = Date.now()
    const result = await ping().catch((): PingResult => 'failed')
    inFlight = false
    if (!running) return
    if (result !== 'failed') {
      if (result === 'sent') lastSentDay = today()
      retryIndex = 0
      return
    }
    const delay = RETRIES[retryIndex++]
    if (delay !== undefined) retryTimer = setTimeout(() => void attempt(true), delay).unref()
  }

  return {
    start() {
      if (running) return
      running = true
      void attempt(false)
      dailyTimer = setInterval(() => void attempt(true), DAY_MS).unref()
    },
    onActivity: () => void attempt(false),
    stop() {
      running = false
      clearTimeout(retryTimer)
      clearInterval(dailyTimer)
    },
  }
}
