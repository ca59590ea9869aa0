import { expect, test } from 'vitest'
import type { SyncRunSuccess } from '#shared/sync/service/index.ts'
import { createSyncRunHistory } from './run-history.ts'

const NOTE = '/Private/Diagnosis of Ada.md'

function successfulRun(uploads: number): SyncRunSuccess {
  const uploaded = Array.from({ length: uploads }, (_, number) => ({
    path: NOTE,
    blobId: `blob ${number}`,
    version: 1,
  }))
  const side = { scanComplete: true, eligibleFileCount: 1, skipped: [] }
  return {
    ok: true,
    pull: { downloaded: [], locallyDeleted: [NOTE], renamed: [], conflicts: [], failed: [] },
    push: {
      uploaded,
      deleted: [],
      failed: [{ path: NOTE, code: 'network', action: 'create' }],
      unchanged: 1,
      declinedDeletes: [],
    },
    effects: [{ type: 'local-file-renamed', oldPath: NOTE, path: '/B.md', source: 'remote-pull' }],
    localFileChanges: [{ path: NOTE, action: 'deleted', source: 'remote_delete' }],
    conflictsResolved: [],
    autoMerged: [NOTE],
    deletionDecisions: { pendingCount: 0, resolutionRequestedCount: 0, converged: true, available: true },
    eligibility: {
      local: {
        ...side,
        skipped: [{ path: NOTE, reason: 'oversized', side: 'local', scope: 'path', bytes: 9 }],
        incompleteSubtrees: [],
      },
      remote: side,
      deletionInferenceBlocked: [],
      hasUnresolvedItems: true,
    },
    debugSummary: {
      runId: `run of ${NOTE}`,
      vaultId: 'vault-1',
      trigger: 'manual',
      startedAt: 1,
      completedAt: 2,
      durationMs: 1,
      phases: [{ phase: 'prepare', startedAt: 1, ok: false, error: `fetch failed for ${NOTE}` }],
      effectCounts: { 'local-file-renamed': 1 },
      filesBefore: 1,
      filesAfter: 1,
      skipped: [],
      errors: [`pull-remote: network failure at ${NOTE}`, `${NOTE}: quota exceeded`],
      pushDecisions: [],
      resolutionDecisions: [],
    },
  }
}

test('records of runs tell what happened, but name nothing of the vault', () => {
  const kept = new Map<string, string>()
  const storage = {
    get: (key: string) => kept.get(key) ?? null,
    set: (key: string, text: string) => !!kept.set(key, text),
  }
  const finished = { syncStartedAt: 100, finishedAt: 400 }
  const { recordFinishedSyncRun } = createSyncRunHistory(storage)
  const record = recordFinishedSyncRun({ ...finished, result: successfulRun(250) })
  expect(record).toMatchObject({
    result: 'partial',
    errors: [{ phase: 'pull-remote', code: 'network' }, { code: 'quota' }],
    failedPushCodes: ['network'],
    counts: { uploaded: 250, localDeleted: 1, pushFailed: 1 },
    pushDecisionCounts: { actions: { remote_unchanged: 1 } },
    monitor: { truncated: { unknown: 50 } },
  })
  for (let run = 0; run < 60; run++)
    recordFinishedSyncRun({ ...finished, result: { ok: false, error: `${NOTE} timed out` } })
  recordFinishedSyncRun({ ...finished, result: successfulRun(1) })

  const [text] = [...kept.values()]
  expect(text).not.toMatch(/diagnosis|ada|private|blob \d/i)
  const stored = JSON.parse(text!) as { result: string }[]
  expect(stored).toHaveLength(50)
  expect(stored.slice(0, 2)).toMatchObject([{ result: 'partial' }, { result: 'timeout', runId: 'failed-400' }])
  // A new window goes on with them.
  createSyncRunHistory(storage).recordFinishedSyncRun({ ...finished, result: successfulRun(0) })
  expect(JSON.parse([...kept.values()][0]!)).toMatchObject([{}, stored[0], stored[1]].concat(stored.slice(2, 49)))
})
