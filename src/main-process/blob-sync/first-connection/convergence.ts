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
}

/**
 * What the index still holds to be done for the cloud vault. Conflicts of an earlier connection are not part of it: the
 * user can only resolve them once the folder is connected. Never throws.
 */
export async function countPendingSyncWork(db: Scope, remoteVaultId: string): Promise<PendingSyncWork> {
  try {
    const [counts] = await db.query<Omit<PendingSyncWork, 'available'>>(
      `SELECT (SELECT COUNT(*) FROM sync_queue WHERE vault_id = ?) AS retryQueueCount,
        (SELECT COUNT(*) FROM state_sync_queue WHERE vault_id = ?) AS stateQueueCount,
        (SELECT COUNT(*) FROM sync_state WHERE vault_id = ? AND sync_status <> 'synced') AS unsyncedStateCount`,
      [remoteVaultId, remoteVaultId, remoteVaultId],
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

/**
 * Files that were changed here since they were synced: the next run sends them, so that the user can go on working
 * during a first sync. `null` when the two sides differ in anything else. `lost` are files without their contents.
 */
async function countLocalChanges(
  db: Scope,
  remoteVaultId: string,
  { localOnly, remoteOnly, collisions, remoteDuplicates }: PreflightPlan,
  lost: ReadonlySet<string>,
): Promise<number | null> {
  const missingHere = remoteOnly.filter(({ path }) => !lost.has(path))
  const changes = localOnly.length + missingHere.length + collisions.length
  if (remoteDuplicates.length > 0 || missingHere.length + lost.size !== remoteOnly.length) return null
  if (changes === 0) return 0
  const rows = await db.query<{ file_path: string; local_hash: string }>(
    "SELECT file_path, local_hash FROM sync_state WHERE vault_id = ? AND sync_status = 'synced'",
    [remoteVaultId],
  )
  const synced = new Map(rows.map(({ file_path, local_hash }) => [file_path, local_hash]))
  const areOurs =
    localOnly.every(({ path }) => !synced.has(path)) &&
    missingHere.every(({ path }) => synced.has(path)) &&
    collisions.every(({ path, remoteHash }) => synced.get(path) === remoteHash)
  return areOurs ? changes : null
}

/** Files that the cloud vault lists without having them; `null` when the pull failed for another reason. */
function findUnavailableRemotePaths({ pull }: VerifiedRun): Set<string> | null {
  const lost = new Set(pull.failed.map(({ path }) => path))
  const isNothingElse = pull.failed.every(({ code }) => code === 'remote_object_missing')
  return isNothingElse && lost.size === pull.failed.length ? lost : null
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
  lost: ReadonlySet<string> | null,
  localChanges: number | null,
): ConvergenceReason[] {
  const { pull, push, deletionDecisions: decisions, eligibility } = run
  const changed = push.uploaded.length + push.deleted.length + push.declinedDeletes.length + pull.locallyDeleted.length
  const conflicts = pull.conflicts.length + run.conflictsResolved.length + run.autoMerged.length
  return reasonsOf([
    ['approved_cursor_changed', postflight.manifestCursor !== approvedManifestCursor],
    ['endpoint_not_identical', localChanges === null],
    ['pull_failed', lost === null || pull.quarantinedPaths.length > 0],
    ['push_failed', push.failed.length > 0],
    ['remote_mutation_attempted', changed > 0],
    [
      'deletion_pending',
      !decisions.available || !decisions.converged || decisions.pendingCount + decisions.resolutionRequestedCount > 0,
    ],
    ['conflict_pending', conflicts > 0],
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

interface VerifiedEndpoint {
  db: Scope
  remoteVaultId: string
  /** The comparison of both sides after the run. */
  postflight: PreflightPlan
  pending: PendingSyncWork
}

/** Proves that both sides are the same after an ordinary first run. */
export async function buildConvergenceEvidence({
  db,
  remoteVaultId,
  run,
  postflight,
  approvedManifestCursor,
  pending,
}: VerifiedEndpoint & { run: VerifiedRun; approvedManifestCursor: number }): Promise<ConvergenceEvidence> {
  const lost = findUnavailableRemotePaths(run)
  const localChanges = await countLocalChanges(db, remoteVaultId, postflight, lost ?? new Set())
  return {
    ...pending,
    approvedManifestCursor,
    ...countFiles(postflight),
    ...(lost && lost.size > 0 && { unavailableRemoteFileCount: lost.size }),
    pendingLocalMutationCount: localChanges ?? 0,
    verifiedAt: Date.now(),
    reasons: evaluatePendingWorkGate(run, postflight, approvedManifestCursor, pending, lost, localChanges),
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
    postflight.remoteCount === preflight.remoteCount + itemCount &&
    blobs.length === itemCount &&
    new Set(blobs.map(({ ordinal }) => ordinal)).size === itemCount &&
    new Set(blobs.map(({ blobId }) => blobId)).size === itemCount
  )
}

/** Proves that both sides are the same after a first upload that appeared as a whole. */
export async function buildAtomicConvergenceEvidence({
  db,
  remoteVaultId,
  preflight,
  postflight,
  receipt,
  pending,
}: VerifiedEndpoint & { preflight: PreflightSummary; receipt: AtomicUploadReceipt }): Promise<ConvergenceEvidence> {
  const localChanges = await countLocalChanges(db, remoteVaultId, postflight, new Set())
  return {
    ...pending,
    protocol: 'initial_upload_v1',
    approvedManifestCursor: preflight.manifestCursor,
    ...countFiles(postflight),
    pendingLocalMutationCount: localChanges ?? 0,
    verifiedAt: Date.now(),
    reasons: reasonsOf([
      ['atomic_receipt_invalid', !receiptMatches(preflight, postflight, receipt)],
      ['endpoint_not_identical', localChanges === null],
      ...findQueuedWork(pending),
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
    if (!isSame && !evidence.pendingLocalMutationCount) return false
    if (!evidence.protocol) return !receipt && approved === evidence.verifiedManifestCursor
    if (!receipt || unavailable > 0) return false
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
  if (risk === 'download_only') downloads = evidence.remoteFileCount - unavailable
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
