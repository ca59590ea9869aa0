import { trackEvent } from '#core/telemetry/index.ts'
import type { ReviewChoice } from '../journal/index.ts'
import type { ConnectionPreviewRecord, SetupTarget } from '../setup/index.ts'
import type { FoundationSyncStatus } from './foundation-sync-store.ts'

type TargetKind = SetupTarget['kind']

const FIRST_SYNC_PENDING_KEY = 'yorv_foundation_first_sync_pending'

function bucket(value: number, limits: readonly [limit: number, name: string][], last: string): string {
  return limits.find(([limit]) => value < limit)?.[1] ?? last
}

const countBucket = (count: number) =>
  bucket(
    count,
    [
      [1, '0'],
      [10, '1-9'],
      [100, '10-99'],
      [1000, '100-999'],
      [10_000, '1000-9999'],
    ],
    '10000+',
  )

const minutesBucket = (ms: number) =>
  bucket(
    ms / 60_000,
    [
      [1, '<1'],
      [5, '1-4'],
      [30, '5-29'],
      [240, '30-239'],
    ],
    '240+',
  )

type PendingFirstSyncs = Record<string, { at: number; target: TargetKind }>

function readPending(): PendingFirstSyncs {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(FIRST_SYNC_PENDING_KEY) ?? '{}')
    return typeof stored === 'object' && stored !== null && !Array.isArray(stored) ? (stored as PendingFirstSyncs) : {}
  } catch {
    return {}
  }
}

function writePending(pending: PendingFirstSyncs): void {
  try {
    localStorage.setItem(FIRST_SYNC_PENDING_KEY, JSON.stringify(pending))
  } catch {
    // Errors are ignored, since only a statistic depends on this.
  }
}

let lastCode: string | null = null

function reportFirstSync(bindingId: string | undefined): void {
  const { [bindingId ?? '']: first, ...others } = readPending()
  if (!first) return
  trackEvent('sync_first_sync_completed', { target: first.target, minutes: minutesBucket(Date.now() - first.at) })
  writePending(others)
}

/** What analytics learns of sync, if the user allows it: no names, and no exact numbers. */
export const foundationSyncTelemetry = {
  previewed({ target, local, remote, approvable, issues }: ConnectionPreviewRecord): void {
    trackEvent('sync_connect_previewed', {
      target: target.kind,
      local_files: countBucket(local.files),
      remote_files: countBucket(remote.files),
      approvable,
      issues: issues.length,
    })
  },
  connected(bindingId: string, target: TargetKind): void {
    trackEvent('sync_folder_connected', { target })
    writePending({ ...readPending(), [bindingId]: { at: Date.now(), target } })
  },
  resolved({ kind }: ReviewChoice): void {
    trackEvent('sync_conflict_resolved', { engine: 'foundation', choice: kind === 'keep_both' ? 'both' : 'one' })
  },
  observe({ state, error, conflicts, binding }: FoundationSyncStatus, previous: FoundationSyncStatus): void {
    if (state === 'synced') {
      lastCode = null
      if (previous.state !== 'synced') reportFirstSync(binding?.binding.bindingId)
    }
    if (conflicts > 0 && previous.conflicts === 0) {
      trackEvent('sync_conflicts_shown', { count: countBucket(conflicts) })
    }
    if (!error || error === previous.error) return
    const code = /^[a-z][a-z0-9_-]{0,47}$/.test(error) ? error : 'other'
    if (code === lastCode) return
    lastCode = code
    trackEvent('sync_error', { code, state })
  },
}
