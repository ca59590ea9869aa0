import type { SyncRunEffect, SyncRunSuccess } from '#shared/sync/service/index.ts'
import { hashDiagnosticValue, hashSyncPath } from './diagnostic-tokens.ts'
import { classifySyncFailure, outcomeForFailure } from './failure-class.ts'
import { LIST_CAP } from './run-record.ts'
import type { SyncRunOutcome } from './run-outcome.ts'

interface RunCircumstances {
  syncStartedAt: number
  finishedAt: number
  platform: string
  appVersion: string
}

const blobIdHash = (id: string) => hashDiagnosticValue('blob-id', id)
const hashed = ({ path }: { path: string }) => ({ pathHash: hashSyncPath(path) })
const hashPath = (path: string) => ({ pathHash: hashSyncPath(path) })

/** How often each value occurs. */
function tally(values: string[]): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const value of values) counts[value] = (counts[value] ?? 0) + 1
  return counts
}

/** "pull-remote: timed out" names the phase first. */
function errorOf(text: string) {
  const colon = text.indexOf(':')
  const isSplit = colon > 0
  return {
    ...(isSplit && { phase: text.slice(0, colon) }),
    code: classifySyncFailure(isSplit ? text.slice(colon + 1) : text),
  }
}

function effectOf(effect: SyncRunEffect): object {
  const { type } = effect
  switch (type) {
    case 'local-file-renamed':
      return { type, ...hashed(effect), originalPathHash: hashSyncPath(effect.oldPath), source: effect.source }
    case 'conflict-copy-created':
      return { type, ...hashed(effect), originalPathHash: hashSyncPath(effect.originalPath) }
    case 'remote-file-uploaded':
      return { type, ...hashed(effect), blobIdHash: blobIdHash(effect.blobId), version: effect.version }
    case 'remote-file-deleted':
      return { type, ...hashed(effect), blobIdHash: blobIdHash(effect.blobId) }
    case 'local-file-created':
    case 'local-file-updated':
    case 'local-file-deleted':
      return { type, ...hashed(effect), source: effect.source }
    case 'sync-delete-decision-pending':
      return { type, direction: effect.direction, status: effect.status, pathCount: effect.pathCount }
    case 'sync-warning':
      return { type, code: effect.code }
    case 'state-sync-applied':
    case 'state-sync-pushed':
      return { type, count: effect.count }
  }
}

/** The files that the run touched, by digests. */
function buildPrivateRunDetail(result: SyncRunSuccess) {
  const { pull, push, effects, localFileChanges, conflictsResolved, autoMerged, debugSummary, eligibility } = result
  const truncated: Record<string, number> = {}
  function cap<Item>(name: string, items: Item[], describe: (item: Item) => object): object[] {
    if (items.length > LIST_CAP) truncated[name] = items.length - LIST_CAP
    return items.slice(0, LIST_CAP).map(describe)
  }
  const { filesBefore, filesAfter, pushDecisions, resolutionDecisions } = debugSummary
  return {
    filesBefore,
    filesAfter,
    effects: cap('effects', effects, effectOf),
    pull: {
      downloaded: cap('pull.downloaded', pull.downloaded, ({ path, version }) => ({ ...hashPath(path), version })),
      locallyDeleted: cap('pull.locallyDeleted', pull.locallyDeleted, hashPath),
      conflicts: cap('pull.conflicts', pull.conflicts, ({ path, ...versions }) => ({ ...hashPath(path), ...versions })),
      failed: cap('pull.failed', pull.failed, ({ path, code }) => ({ ...hashPath(path), code })),
    },
    push: {
      uploaded: cap('push.uploaded', push.uploaded, ({ path, blobId, version }) => ({
        ...hashPath(path),
        blobIdHash: blobIdHash(blobId),
        version,
      })),
      deleted: cap('push.deleted', push.deleted, ({ path, blobId }) => ({
        ...hashPath(path),
        blobIdHash: blobIdHash(blobId),
      })),
      failed: cap('push.failed', push.failed, ({ path, action, code }) => ({ ...hashPath(path), action, code })),
      declinedDeletes: cap('push.declinedDeletes', push.declinedDeletes, hashPath),
    },
    localFileChanges: cap('localFileChanges', localFileChanges, ({ path, action, source }) => ({
      ...hashPath(path),
      action,
      source,
    })),
    conflictResolutions: cap(
      'conflictResolutions',
      conflictsResolved,
      ({ originalPath, conflictCopyPath, deduped }) => ({
        originalPathHash: hashSyncPath(originalPath),
        conflictCopyPathHash: hashSyncPath(conflictCopyPath),
        deduped,
      }),
    ),
    autoMerged: cap('autoMerged', autoMerged, hashPath),
    pushDecisions: cap('pushDecisions', pushDecisions, ({ blobId, previousHash, currentHash, ...decision }) => ({
      ...decision,
      blobIdHash: blobId && blobIdHash(blobId),
      previousHashFingerprint: previousHash && hashDiagnosticValue('content-hash', previousHash),
      currentHashFingerprint: currentHash && hashDiagnosticValue('content-hash', currentHash),
    })),
    resolutionDecisions: cap(
      'resolutionDecisions',
      resolutionDecisions,
      ({ canonicalBlobId, otherBlobId, ...decision }) => ({
        ...decision,
        canonicalBlobIdHash: canonicalBlobId && blobIdHash(canonicalBlobId),
        otherBlobIdHash: otherBlobId && blobIdHash(otherBlobId),
      }),
    ),
    stateSync: result.stateSync,
    eligibility: eligibility && {
      hasUnresolvedItems: eligibility.hasUnresolvedItems,
      localScanComplete: eligibility.local.scanComplete,
      remoteScanComplete: eligibility.remote.scanComplete,
      localSkipped: cap('eligibility.localSkipped', eligibility.local.skipped, ({ path, ...skip }) => ({
        ...hashPath(path),
        ...skip,
      })),
      remoteSkipped: cap('eligibility.remoteSkipped', eligibility.remote.skipped, ({ path, ...skip }) => ({
        ...hashPath(path),
        ...skip,
      })),
      incompleteSubtrees: cap(
        'eligibility.incompleteSubtrees',
        eligibility.local.incompleteSubtrees,
        ({ path, reason }) => ({ ...hashPath(path), reason }),
      ),
      deletionInferenceBlocked: cap(
        'eligibility.deletionInferenceBlocked',
        eligibility.deletionInferenceBlocked,
        ({ path, reason, scope }) => ({ ...hashPath(path), reason, scope }),
      ),
    },
    truncated,
  }
}

function buildSuccessfulRunRecord(result: SyncRunSuccess) {
  const { pull, push, debugSummary: debug, stateSync } = result
  const warningCodes = result.effects.flatMap((effect) => (effect.type === 'sync-warning' ? [effect.code] : []))
  const isPartial = push.failed.length || pull.failed.length || debug.errors.length || warningCodes.length
  return {
    runId: debug.runId,
    trigger: debug.trigger,
    result: debug.skipped.length ? 'skipped' : isPartial ? 'partial' : 'success',
    durationMs: debug.durationMs,
    phases: debug.phases.map(({ error, ...phase }) => ({ ...phase, errorCode: error && classifySyncFailure(error) })),
    effectCounts: debug.effectCounts,
    pushDecisionCounts: {
      actions: {
        ...(push.unchanged && { remote_unchanged: push.unchanged }),
        ...tally(debug.pushDecisions.map(({ action }) => action)),
      },
      reasons: {
        ...(push.unchanged && { hash_matches_sync_state: push.unchanged }),
        ...tally(debug.pushDecisions.map(({ reason }) => reason)),
      },
    },
    resolutionDecisionCounts: {
      operations: tally(debug.resolutionDecisions.map(({ operation }) => operation)),
      actions: tally(debug.resolutionDecisions.map(({ action }) => action)),
      reasons: tally(debug.resolutionDecisions.map(({ reason }) => reason)),
    },
    skipped: debug.skipped,
    errors: debug.errors.map(errorOf),
    warningCodes,
    failedPushCodes: push.failed.map(({ code }) => code),
    failedPullCodes: pull.failed.map(({ code }) => code),
    counts: {
      uploaded: push.uploaded.length,
      downloaded: pull.downloaded.length,
      remoteDeleted: push.deleted.length,
      localDeleted: pull.locallyDeleted.length,
      conflicts: result.conflictsResolved.length,
      autoMerged: result.autoMerged.length,
      localFileChanges: result.localFileChanges.length,
      pushFailed: push.failed.length,
      pullFailed: pull.failed.length,
      statePushed: stateSync?.pushed,
      stateApplied: stateSync?.applied,
    },
    monitor: buildPrivateRunDetail(result),
  }
}

/** Builds the record of a run that has ended. It still has to be converted to its stored form. */
export function buildSyncRunRecord(
  result: SyncRunOutcome,
  { syncStartedAt, finishedAt, platform, appVersion }: RunCircumstances,
): object {
  const common = { recordedAt: finishedAt, platform, appVersion, durationMs: finishedAt - syncStartedAt }
  if (result.ok) return { ...common, ...buildSuccessfulRunRecord(result) }
  const code = classifySyncFailure(result.error)
  return { ...common, runId: `failed-${finishedAt}`, result: outcomeForFailure(code), errors: [{ code }] }
}
