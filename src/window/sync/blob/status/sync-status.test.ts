import { expect, test } from 'vitest'
import { emptyHealthReport, type SkipRecord, type SyncHealthReport } from '#shared/sync/service/index.ts'
import { describeConnectionInspectionError, makeSyncStatus, type SyncStatusInput } from './sync-status.ts'

const HEALTHY: SyncStatusInput = {
  authStatus: 'logged_in',
  connected: true,
  locked: false,
  lifecycleHydrated: true,
  activeRun: null,
  rendererSyncing: false,
  paused: false,
  interrupted: false,
  browserOnline: true,
  wsReconnectExhausted: false,
  wsReconnectExhaustedAt: null,
  wsConnectionState: 'connected',
  scheduled: false,
  evidence: null,
}
const FAILED = { message: '', at: 1 }
const skipped = (path: string, reason: SkipRecord['reason']): SkipRecord => ({
  path,
  reason,
  side: 'local',
  scope: 'path',
})
const side = { scanComplete: true, eligibleFileCount: 1, skipped: [] }

test.each<[string, number, Partial<SyncStatusInput>, Partial<SyncHealthReport>]>([
  ['Synced', 0, {}, {}],
  ['Canceling sync...', 0, { authStatus: 'error', activeRun: { state: 'cancel_requested' } as never }, {}],
  ['Sync status unavailable', 0, { lifecycleHydrated: false, paused: true }, {}],
  ['Automatic sync paused', 0, { paused: true, interrupted: true }, {}],
  ['Sign in again to resume sync', 0, {}, { lastError: { code: 'auth', ...FAILED }, conflicts: 1 }],
  ['Unlock Sync to continue', 0, { locked: true }, { lastError: { code: 'auth', ...FAILED } }],
  ['1 deletion choice need review', 1, { browserOnline: false }, { pendingDeletionDecisions: 1 }],
  [
    'Offline - 3 changes waiting to sync',
    3,
    { browserOnline: false },
    { pendingUploads: 2, needsReconciliation: true },
  ],
  ['Offline - changes will sync when connected', 0, {}, { lastError: { code: 'network', ...FAILED } }],
  [
    'Sync canceled - reconciliation required',
    1,
    {},
    { lastError: { code: 'canceled', ...FAILED }, needsReconciliation: true },
  ],
  [
    '1 sync item needs attention',
    0,
    {},
    {
      eligibility: {
        local: {
          ...side,
          skipped: [skipped('/.a', 'hidden-path'), skipped('/b', 'oversized'), skipped('/b', 'oversized')],
          incompleteSubtrees: [],
        },
        remote: side,
        deletionInferenceBlocked: [],
        hasUnresolvedItems: false,
      },
    },
  ],
  [
    'Live updates unavailable - server sync is available',
    0,
    { wsReconnectExhausted: true, wsReconnectExhaustedAt: 500, scheduled: true },
    {},
  ],
  ['Live sync is unavailable', 0, { wsReconnectExhausted: true, wsReconnectExhaustedAt: 2000 }, {}],
  ['Ready for first sync', 0, { wsConnectionState: 'disconnected' }, { lastSuccessfulAt: null }],
])('"%s"', (label, pendingCount, input, evidence) => {
  const report = { ...emptyHealthReport(true), lastSuccessfulAt: 1000, ...evidence }
  expect(makeSyncStatus({ ...HEALTHY, ...input, evidence: report })).toMatchObject({ label, pendingCount })
})

test('a refused connection names the folder that is in the way', () => {
  const describe = (message: string) => describeConnectionInspectionError(new Error(message))
  expect(describe('path_conflict: C:/Notes')).toMatch('synced folder at C:/Notes. Choose')
  expect(describe('path_conflict')).toMatch('synced folder. Choose')
  expect(describe('The cloud is down: try later')).toBe('The cloud is down: try later')
})
