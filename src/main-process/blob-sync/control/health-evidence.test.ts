import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { SyncRunResult, SyncRunSnapshot } from '#shared/sync/service/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase } from '../../database/index.ts'
import { createSyncActivityHistory } from './activity-history.ts'
import { createSyncHealthEvidence } from './health-evidence.ts'

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))

const binding = { localPath: '/vault', remoteVaultId: 'cloud' }
const skipped = { path: '/Film.mp4', reason: 'oversized', bytes: 20_000_000, side: 'local', scope: 'path' }
const eligibility = { local: { skipped: [skipped] }, remote: { skipped: [] }, deletionInferenceBlocked: [skipped] }

const succeeded = (...codes: string[]) =>
  ({
    ok: true,
    pull: { downloaded: [], locallyDeleted: [], failed: [] },
    push: { uploaded: [], deleted: [], failed: codes.map((code) => ({ path: '/a.md', code })) },
    conflictsResolved: [],
    autoMerged: [],
    deletionDecisions: { pendingCount: 0 },
    eligibility,
  }) as unknown as SyncRunResult
const failed = (code: string): SyncRunResult => ({ ok: false, error: { code, message: code } })

const ended = (completedAt: number, result: SyncRunResult) =>
  ({
    ...binding,
    runId: `run-${completedAt}`,
    trigger: 'manual',
    state: result.ok ? 'succeeded' : 'failed',
    connection: { kind: 'active' },
    completedAt,
    result,
  }) as SyncRunSnapshot

function open() {
  const index = openIndexDatabase(join(tempFolder(), 'index.db'))
  const db = createCallbackDb(getTransactionScope(index.getDb()))
  const preferences = { getPreference: index.getPreference, setPreference: index.storePreference }
  const health = createSyncHealthEvidence(preferences)
  return { db, health, preferences, read: () => health.read(() => db, binding) }
}

test('an error counts from its first run on, until one without it', async () => {
  const { health, read } = open()
  for (const [at, code] of [
    [1, 'network'],
    [2, 'network'],
  ] as const)
    await health.record(ended(at, failed(code)))
  expect((await read()).lastError).toMatchObject({ code: 'network', at: 1 })
  await health.record(ended(3, failed('canceled')))
  expect(await read()).toMatchObject({ lastError: { at: 1 }, needsReconciliation: true, lastCompletedAt: 3 })
  // The window asks as soon as it hears that the run has ended.
  void health.record(ended(4, succeeded()))
  expect(await read()).toMatchObject({ lastError: null, needsReconciliation: false, lastSuccessfulAt: 4 })
  expect((await read()).skippedFiles).toMatchObject([{ path: '/Film.mp4', sizeBytes: 20_000_000 }])
})

test('the notice of full storage is shown once for as long as it is full', async () => {
  const { health, read } = open()
  await health.record(ended(1, succeeded('auth', 'quota_exceeded')))
  await health.recordQuotaSnapshot(binding, { plan: 'free', used: 9, limit: 10 })
  expect(await health.acknowledgeQuotaNotice(binding, 7)).toBe(false)
  expect(await health.acknowledgeQuotaNotice(binding, 1)).toBe(true)
  await health.record(ended(2, failed('quota_exceeded')))
  expect((await read()).quota).toEqual({ plan: 'free', used: 9, limit: 10, blockedAt: 1, noticeShownAt: 1 })
  await health.recordQuotaSnapshot(binding, null)
  expect(await read()).toMatchObject({ lastError: null, quota: null })
})

test('evidence that can not be read is left as it is, and the report says that nothing is known', async () => {
  const { health, preferences, read } = open()
  await preferences.setPreference('sync.health_evidence.v1', '[]')
  expect(await read()).toMatchObject({ available: false, binding })
  await expect(health.record(ended(1, succeeded()))).rejects.toThrow('sync health evidence is invalid')
  expect(preferences.getPreference('sync.health_evidence.v1')).toBe('[]')
})

test('the history folds repeated failures, and forgets what is two weeks old or beyond 500', async () => {
  const { db } = open()
  const day = 86_400_000
  let now = 20 * day
  const history = createSyncActivityHistory(
    () => db,
    () => now,
  )
  const list = async () =>
    (await history.list(binding)).entries.map(({ kind, occurrenceCount }) => [kind, occurrenceCount])
  for (const [index, result] of [failed('network'), failed('network'), succeeded(), failed('network')].entries())
    await history.recordTerminal(ended(now + index, result))
  expect(await list()).toEqual([
    ['offline', 1],
    ['run', 1],
    ['offline', 2],
  ])
  now += 15 * day
  for (let index = 0; index < 501; index++) await history.recordTerminal(ended(now + index, succeeded()))
  const rows = await db.query<{ first: number; total: number }>(
    'SELECT MIN(created_at) AS first, COUNT(*) AS total FROM sync_activity_history',
  )
  expect(rows).toEqual([{ first: now + 1, total: 500 }])
})
