import { SYNC_RUN_ERROR_CODES, type SyncActivityEntry, type SyncRunSnapshot } from '#shared/sync/service/index.ts'

interface RunOutcome {
  kind: 'run' | 'offline' | 'quota' | 'canceled' | 'conflict' | 'deletion_review'
  outcome: SyncActivityEntry['outcome']
  errorCode: (typeof SYNC_RUN_ERROR_CODES)[number] | null
}

/** What the history says of a finished run. */
export function classifyRunOutcome({ state, result }: Pick<SyncRunSnapshot, 'state' | 'result'>): RunOutcome {
  if (!result) return { kind: 'run', outcome: 'error', errorCode: 'unknown' }
  if (!result.ok) {
    const errorCode = SYNC_RUN_ERROR_CODES.find((code) => code === result.error.code) ?? 'unknown'
    if (state === 'canceled' || errorCode === 'canceled')
      return { kind: 'canceled', outcome: 'warning', errorCode: 'canceled' }
    if (errorCode === 'network') return { kind: 'offline', outcome: 'warning', errorCode }
    return { kind: errorCode === 'quota_exceeded' ? 'quota' : 'run', outcome: 'error', errorCode }
  }
  const { deletionDecisions, conflictsResolved, pull, push } = result
  if (deletionDecisions.pendingCount > 0) return { kind: 'deletion_review', outcome: 'warning', errorCode: null }
  if (conflictsResolved.length > 0) return { kind: 'conflict', outcome: 'warning', errorCode: null }
  const hasFailed = pull.failed.length + push.failed.length > 0
  return { kind: 'run', outcome: hasFailed ? 'warning' : 'success', errorCode: null }
}
