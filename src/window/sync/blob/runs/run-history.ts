import { APP_VERSION } from '#core/app-version.ts'
import { isNativeMobile, localTextStorage, type TextStorage } from '#core/platform/index.ts'
import { addCrashBreadcrumb, captureCrashMessage } from '#core/telemetry/index.ts'
import { buildSyncRunRecord } from './build-run-record.ts'
import type { SyncRunOutcome } from './run-outcome.ts'
import { parseSyncRunRecord, type SyncRunRecord } from './run-record.ts'

const SYNC_RUN_HISTORY_KEY = 'yorv.sync.runHistory.v1'
const MAX_RECORDS = 50

/** What can't be read counts as nothing. */
function readRecords(storage: TextStorage): SyncRunRecord[] {
  try {
    const stored: unknown = JSON.parse(storage.get(SYNC_RUN_HISTORY_KEY) ?? '[]')
    if (!Array.isArray(stored)) return []
    return stored.slice(0, MAX_RECORDS).flatMap((value) => parseSyncRunRecord(value) ?? [])
  } catch {
    return []
  }
}

const ERRORS = ['failed', 'timeout', 'interrupted']

function publishSyncRunRecord({ monitor: _private, ...data }: SyncRunRecord): void {
  const { result } = data
  const level = ERRORS.includes(result) ? 'error' : result === 'success' ? 'info' : 'warning'
  addCrashBreadcrumb({ category: 'sync.run', level, message: `sync ${result}`, data })
  if (result !== 'success') captureCrashMessage(`sync_run_${result}`, level, data)
}

interface FinishedRun {
  result: SyncRunOutcome
  syncStartedAt: number
  finishedAt: number
}

/**
 * Keeps a diagnostic record of each run on this device, and sends crash reporting the part without any files. Runs may
 * follow each other while the user types, so earlier records are read only once.
 */
export function createSyncRunHistory(storage: TextStorage = localTextStorage) {
  let texts: string[] | undefined
  return {
    recordFinishedSyncRun({ result, syncStartedAt, finishedAt }: FinishedRun): SyncRunRecord {
      const platform = isNativeMobile() ? 'mobile' : 'desktop'
      const built = buildSyncRunRecord(result, { syncStartedAt, finishedAt, platform, appVersion: APP_VERSION })
      const record = parseSyncRunRecord(built)!
      texts ??= readRecords(storage).map((earlier) => JSON.stringify(earlier))
      texts = [JSON.stringify(record), ...texts].slice(0, MAX_RECORDS)
      storage.set(SYNC_RUN_HISTORY_KEY, `[${texts.join()}]`)
      publishSyncRunRecord(record)
      return record
    },
  }
}

export const { recordFinishedSyncRun } = createSyncRunHistory()
