import { z } from 'zod'
import type {
  AtomicUploadReceipt,
  ConvergenceEvidence,
  ConvergenceReason,
  FirstConnectCompletionCounts,
  PendingSyncWork,
  PreflightSummary,
} from '#shared/sync/service/index.ts'
import { nonEmptyStringSchema } from '../../channels/index.ts'
import type { Scope } from '../../database/types.ts'
import type { SyncRunResult } from '../run/types.ts'
import { countSchema, sha256Schema, usesAtomicUpload } from './preflight-summary.ts'
import type { PreflightPlan } from './types.ts'

const UNCOUNTED: PendingSyncWork = {
  available: false,
  retryQueueCount: 0,
  stateQueueCount: 0,
  unsyncedStateCount: 0,
  unresolvedConflictCount: 0,
}

/** What the index still holds to be done for the binding. Never throws. */
export async function countPendingSyncWork(
  db: Scope,
  localVaultPath: string,
  remoteVaultId: string,
): Promise<PendingSyncWork> {
  try {
    const [counts] = await db.query<Omit<PendingSyncWork, 'available'>>(
      `SELECT (SELECT COUNT(*) FROM sync_queue WHERE vault_id = ?) AS retryQueueCount,
        (SELECT COUNT(*) FROM state_sync_queue WHERE vault_id = ?) AS stateQueueCount,
        (SELECT COUNT(*) FROM sync_state WHERE vault_id = ? AND sync_status <> 'synced') AS unsyncedStateCount,
        (SELECT COUNT(*) FROM sync_conflicts
          WHERE remote_vault_id = ? AND local_vault_path = ? AND status = 'unresolved') AS unresolvedConflictCount`,
      [remoteVaultId, remoteVaultId, remoteVaultId, remoteVaultId, localVaultPath],
    )
    return { available: true, ...counts! }
  } catch {
    return UNCOUNTED
  }
}

type VerifiedRun = Pick<
  SyncRunResult,
  'pull' | 'push' | 'deletionDecisions' | 'conflictsResolved' | 'autoMerged' | 'eligibility' | 'effects'
>

const isIdentical = (plan: PreflightPlan) =>
  plan.localCount === plan.remoteCount &&
  plan.identical.length === plan.localCount &&
  plan.localOnly.length + plan.remoteOnly.length + plan.collisions.length + plan.remoteDuplicates.length === 0

/** How many files the cloud vault lists without having them, if nothing else is different; `null` otherwise. */
function countUnavailableRemoteFiles({ pull }: VerifiedRun, postflight: PreflightPlan): number | null {
  const lost = new Set(pull.failed.map(({ path }) => path))
  if (pull.failed.some(({ code }) => code !== 'remote_object_missing') || lost.size < pull.failed.length) return null
  if (lost.size === 0) return 0
  const { remoteOnly, localOnly, collisions, remoteDuplicates, identical, localCount, remoteCount } = postflight
  const isOnlyDifference =
    remoteOnly.length === lost.size &&
    remoteOnly.every(({ path }) => lost.has(path)) &&
    localCount + lost.size === remoteCount &&
    identical.length === localCount &&
    localOnly.length + collisions.length + remoteDuplicates.length === 0
  return isOnlyDifference ? lost.size : null
}

type Finding = readonly [ConvergenceReason, boolean]

const reasonsOf = (findings: readonly Finding[]): ConvergenceReason[] =>
  findings.filter(([, isFound]) => isFound).map(([reason]) => reason)

const findQueuedWork = (pending: PendingSyncWork): Finding[] => [
  ['retry_queue_pending', pending.retryQueueCount > 0],
  ['state_queue_pending', pending.stateQueueCount > 0],
  ['sync_state_pending', pending.unsyncedStateCount > 0],
]

function evaluatePendingWorkGate(
  run: VerifiedRun,
  postflight: PreflightPlan,
  approvedManifestCursor: number,
  pending: PendingSyncWork,
  unavailable: number | null,
): ConvergenceReason[] {
  const { pull, push, deletionDecisions: decisions, eligibility } = run
  const changed = push.uploaded.length + push.deleted.length + push.declinedDeletes.length + pull.locallyDeleted.length
  const conflicts = pull.conflicts.length + run.conflictsResolved.length + run.autoMerged.length
  return reasonsOf([
    ['approved_cursor_changed', postflight.manifestCursor !== approvedManifestCursor],
    ['endpoint_not_identical', !unavailable && !isIdentical(postflight)],
    ['pull_failed', unavailable === null || pull.quarantinedPaths.length > 0],
    ['push_failed', push.failed.length > 0],
    ['remote_mutation_attempted', changed > 0],
    [
      'deletion_pending',
      !decisions.available || !decisions.converged || decisions.pendingCount + decisions.resolutionRequestedCount > 0,
    ],
    ['conflict_pending', conflicts + pending.unresolvedConflictCount > 0],
    [
      'eligibility_unresolved',
      !eligibility.local.scanComplete || !eligibility.remote.scanComplete || eligibility.hasUnresolvedItems,
    ],
    ...findQueuedWork(pending),
    ['warning_present', run.effects.some(({ type }) => type === 'sync-warning')],
    ['pending_work_unavailable', !pending.available],
  ])
}

const countFiles = ({ manifestCursor, localCount, remoteCount, identical }: PreflightPlan) => ({
  verifiedManifestCursor: manifestCursor,
  localFileCount: localCount,
  remoteFileCount: remoteCount,
  identicalFileCount: identical.length,
})

/** After an ordinary first run, with both sides inspected again. */
export function buildConvergenceEvidence({
  run,
  postflight,
  approvedManifestCursor,
  pending,
  now = Date.now(),
}: {
  run: VerifiedRun
  postflight: PreflightPlan
  approvedManifestCursor: number
  pending: PendingSyncWork
  now?: number
}): ConvergenceEvidence {
  const unavailable = countUnavailableRemoteFiles(run, postflight)
  return {
    ...pending,
    approvedManifestCursor,
    ...countFiles(postflight),
    ...(unavailable && { unavailableRemoteFileCount: unavailable }),
    verifiedAt: now,
    reasons: evaluatePendingWorkGate(run, postflight, approvedManifestCursor, pending, unavailable),
  }
}

const setupModeOf = ({ setupMode = 'upload_only_v1' }: AtomicUploadReceipt) => setupMode

function receiptMatches(preflight: PreflightSummary, postflight: PreflightPlan, receipt: AtomicUploadReceipt): boolean {
  const { itemCount, blobs, baseManifestCursor: base = 0 } = receipt
  const isMerge = preflight.risk !== 'upload_only'
  const itemsExpected =
    preflight.risk === 'merge_keep_both'
      ? preflight.localOnlyCount + preflight.collisionCount
      : preflight.localOnlyCount
  return (
    usesAtomicUpload(preflight) &&
    preflight.mergeAllowed &&
    setupModeOf(receipt) === (isMerge ? 'merge_safe_v1' : 'upload_only_v1') &&
    receipt.protocol === 'initial_upload_v1' &&
    base === preflight.manifestCursor &&
    receipt.finalManifestCursor === base + itemCount &&
    receipt.finalManifestCursor === postflight.manifestCursor &&
    receipt.finalManifestSnapshotDigest === postflight.manifestSnapshotDigest &&
    receipt.manifestSnapshotDigest === preflight.manifestSnapshotDigest &&
    receipt.remoteDigest === preflight.remoteDigest &&
    itemCount === itemsExpected &&
    (!isMerge || postflight.remoteCount === preflight.remoteCount + itemCount) &&
    blobs.length === itemCount &&
    new Set(blobs.map(({ ordinal }) => ordinal)).size === itemCount &&
    new Set(blobs.map(({ blobId }) => blobId)).size === itemCount
  )
}

/** After a first upload that appeared as a whole. What changed here meanwhile is left to the next run. */
export function buildAtomicConvergenceEvidence({
  preflight,
  postflight,
  receipt,
  pending,
  pendingLocalMutationCount,
  now = Date.now(),
}: {
  preflight: PreflightSummary
  postflight: PreflightPlan
  receipt: AtomicUploadReceipt
  pending: PendingSyncWork
  pendingLocalMutationCount: number
  now?: number
}): ConvergenceEvidence {
  const mustBeIdentical = preflight.risk !== 'upload_only' || pendingLocalMutationCount === 0
  const isCloudAsCommitted =
    postflight.manifestCursor === receipt.finalManifestCursor &&
    postflight.manifestSnapshotDigest === receipt.finalManifestSnapshotDigest &&
    postflight.remoteCount === preflight.remoteCount + receipt.itemCount
  return {
    ...pending,
    protocol: 'initial_upload_v1',
    approvedManifestCursor: preflight.manifestCursor,
    ...countFiles(postflight),
    pendingLocalMutationCount,
    verifiedAt: now,
    reasons: reasonsOf([
      ['atomic_receipt_invalid', !receiptMatches(preflight, postflight, receipt)],
      [
        'endpoint_not_identical',
        (mustBeIdentical && !isIdentical(postflight)) || (pendingLocalMutationCount > 0 && !isCloudAsCommitted),
      ],
      ...findQueuedWork(pending),
      ['conflict_pending', pending.unresolvedConflictCount > 0],
      ['pending_work_unavailable', !pending.available],
    ]),
    commitReceipt: receipt,
  }
}

const none = z.literal(0)
const positive = z.int().positive()
const isDistinct = (values: readonly unknown[]) => new Set(values).size === values.length

const receiptSchema = z
  .object({
    protocol: z.literal('initial_upload_v1'),
    setupMode: z.enum(['upload_only_v1', 'merge_safe_v1']).optional(),
    operationId: nonEmptyStringSchema,
    baseManifestCursor: countSchema.optional(),
    finalManifestCursor: countSchema,
    itemCount: positive,
    totalBytes: positive,
    remoteDigest: sha256Schema,
    manifestSnapshotDigest: sha256Schema,
    finalManifestSnapshotDigest: sha256Schema,
    itemManifestDigest: sha256Schema,
    blobs: z.array(
      z.object({
        ordinal: countSchema,
        blobId: nonEmptyStringSchema,
        version: positive,
        pathFingerprint: sha256Schema,
        sizeBytes: positive,
      }),
    ),
  })
  .refine(
    ({ blobs, itemCount, totalBytes, finalManifestCursor, baseManifestCursor = 0 }) =>
      blobs.length === itemCount &&
      finalManifestCursor === baseManifestCursor + itemCount &&
      totalBytes === blobs.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0) &&
      isDistinct(blobs.map(({ ordinal }) => ordinal)) &&
      blobs.every(({ ordinal }) => ordinal < itemCount) &&
      isDistinct(blobs.map(({ blobId }) => blobId)) &&
      isDistinct(blobs.map(({ pathFingerprint }) => pathFingerprint)),
  )

export const isAtomicReceiptValid = (receipt: unknown): boolean => receiptSchema.safeParse(receipt).success

export const convergenceEvidenceSchema = z
  .object({
    available: z.literal(true),
    retryQueueCount: none,
    stateQueueCount: none,
    unsyncedStateCount: none,
    unresolvedConflictCount: none,
    approvedManifestCursor: countSchema,
    verifiedManifestCursor: countSchema,
    localFileCount: countSchema,
    remoteFileCount: countSchema,
    identicalFileCount: countSchema,
    unavailableRemoteFileCount: countSchema.optional(),
    verifiedAt: countSchema,
    reasons: z.tuple([]),
    protocol: z.literal('initial_upload_v1').optional(),
    pendingLocalMutationCount: countSchema.optional(),
    commitReceipt: receiptSchema.optional(),
  })
  .refine((evidence) => {
    const { localFileCount, remoteFileCount, identicalFileCount, commitReceipt: receipt } = evidence
    const { unavailableRemoteFileCount: unavailable = 0, approvedManifestCursor: approved } = evidence
    const isSame = localFileCount + unavailable === remoteFileCount && identicalFileCount === localFileCount
    if (!evidence.protocol) return isSame && !receipt && approved === evidence.verifiedManifestCursor
    if (!receipt || unavailable > 0 || (!evidence.pendingLocalMutationCount && !isSame)) return false
    const { itemCount, finalManifestCursor, baseManifestCursor = 0 } = receipt
    return (
      finalManifestCursor === evidence.verifiedManifestCursor &&
      baseManifestCursor === approved &&
      (setupModeOf(receipt) === 'merge_safe_v1'
        ? itemCount <= remoteFileCount
        : approved === 0 && itemCount === remoteFileCount)
    )
  })

export const isConvergenceEvidenceValid = (value: unknown): value is ConvergenceEvidence =>
  convergenceEvidenceSchema.safeParse(value).success

export const completionCountsSchema = z.object({
  downloaded: countSchema,
  uploaded: countSchema,
  deletedLocally: countSchema,
  deletedFromCloud: countSchema,
  conflictsPreserved: countSchema,
  autoMerged: countSchema,
  unavailableCloudFiles: countSchema.optional(),
})

export const isCompletionCounts = (value: unknown): value is FirstConnectCompletionCounts =>
  completionCountsSchema.safeParse(value).success

/** Whether a first run has done what the approved plan leads to, or, when it was resumed, the rest of it. */
export function expectedTransferCounts(
  { preflight }: { preflight: PreflightSummary },
  counts: FirstConnectCompletionCounts,
  evidence: ConvergenceEvidence,
): boolean {
  const { risk, localOnlyCount, remoteOnlyCount, collisionCount } = preflight
  const unavailable = evidence.unavailableRemoteFileCount ?? 0
  const kept = risk === 'merge_keep_both' ? collisionCount : 0
  const isMerge = risk === 'merge_safe' || risk === 'merge_keep_both'
  const uploads = isMerge || risk === 'upload_only' ? localOnlyCount + kept : 0
  let downloads = isMerge ? remoteOnlyCount + kept - unavailable : 0
  if (risk === 'download_only') downloads = evidence.identicalFileCount
  if (usesAtomicUpload(preflight)) {
    const receipt = evidence.commitReceipt
    const isApproved =
      evidence.protocol !== undefined &&
      evidence.approvedManifestCursor === preflight.manifestCursor &&
      receipt?.manifestSnapshotDigest === preflight.manifestSnapshotDigest &&
      receipt.remoteDigest === preflight.remoteDigest &&
      receipt.itemCount === uploads
    if (!isApproved) return false
  }
  return (
    counts.downloaded <= downloads &&
    counts.uploaded === uploads &&
    counts.deletedLocally === 0 &&
    counts.deletedFromCloud === 0 &&
    counts.conflictsPreserved <= kept &&
    counts.autoMerged === 0 &&
    (counts.unavailableCloudFiles ?? 0) === unavailable
  )
}
