import { z } from 'zod'
import { canonicalizeVaultPath } from '#shared/paths/index.ts'
import type { ConnectionSetup, ConnectionSetupStage, PreflightSummary } from '#shared/sync/service/index.ts'
import { nonEmptyStringSchema } from '../../channels/index.ts'
import { isConflictCopyName } from './conflict-copy-name.ts'
import { completionCountsSchema, convergenceEvidenceSchema, expectedTransferCounts } from './convergence.ts'
import {
  countSchema,
  preflightSummarySchema,
  sha256Schema,
  syncPathSchema,
  usesAtomicUpload,
} from './preflight-summary.ts'
import type { AtomicUploadRecord, ConnectionSetupRecord } from './types.ts'

export const PENDING_CONNECTION_SETUP_KEY = 'sync.pending_connection_setup'

const STAGES = [
  'previewed',
  'confirmed',
  'snapshot_ready',
  'run_started',
  'activation_pending',
  'review_required',
  'recovery_required',
] as const satisfies readonly ConnectionSetupStage[]

/** What encryption adds to a file. */
export const ATOMIC_ITEM_OVERHEAD_BYTES = 28

const blobIdSchema = z.string().regex(/^[\w-]{1,200}$/)
const isDistinct = (values: readonly unknown[]) => new Set(values).size === values.length

const uploadItemSchema = z
  .object({
    path: syncPathSchema,
    sourcePath: syncPathSchema.optional(),
    ordinal: countSchema,
    blobId: blobIdSchema,
    pathFingerprint: sha256Schema,
    sourceCommitment: sha256Schema,
    sourceBytes: countSchema,
    expectedCiphertextBytes: countSchema,
  })
  .refine(
    ({ sourceBytes, expectedCiphertextBytes }) => expectedCiphertextBytes === sourceBytes + ATOMIC_ITEM_OVERHEAD_BYTES,
  )

const atomicUploadSchema = z
  .object({
    protocol: z.literal('initial_upload_v1'),
    setupMode: z.enum(['upload_only_v1', 'merge_safe_v1']).optional(),
    phase: z.enum(['preparing', 'prepared']),
    clientOperationId: blobIdSchema,
    handleToken: sha256Schema,
    localDigest: nonEmptyStringSchema,
    settingsDigest: nonEmptyStringSchema,
    remoteDigest: nonEmptyStringSchema,
    manifestSnapshotDigest: sha256Schema,
    itemManifestDigest: sha256Schema,
    affectedItems: z.array(uploadItemSchema).min(1),
    operationId: nonEmptyStringSchema.optional(),
    expiresAt: countSchema.optional(),
  })
  .refine(
    ({ phase, operationId, expiresAt, affectedItems: items }) =>
      (phase === 'preparing' || (operationId !== undefined && expiresAt !== undefined)) &&
      items.every(({ ordinal }, index) => ordinal === index) &&
      isDistinct(items.map(({ path }) => path)) &&
      isDistinct(items.map(({ path, sourcePath = path }) => sourcePath)) &&
      isDistinct(items.map(({ blobId }) => blobId)) &&
      isDistinct(items.map(({ pathFingerprint }) => pathFingerprint)),
  )

export const isAtomicUploadPlanValid = (value: unknown): value is AtomicUploadRecord =>
  atomicUploadSchema.safeParse(value).success

/** Whether the upload is the one that the user approved. */
function uploadMatches(upload: AtomicUploadRecord, preflight: PreflightSummary): boolean {
  const keepsBoth = preflight.risk === 'merge_keep_both'
  const copies = upload.affectedItems.filter(({ path, sourcePath = path }) => sourcePath !== path)
  return (
    usesAtomicUpload(preflight) &&
    upload.localDigest === preflight.localDigest &&
    upload.settingsDigest === preflight.settingsDigest &&
    upload.remoteDigest === preflight.remoteDigest &&
    upload.manifestSnapshotDigest === preflight.manifestSnapshotDigest &&
    upload.affectedItems.length === preflight.localOnlyCount + (keepsBoth ? preflight.collisionCount : 0) &&
    copies.length === (keepsBoth ? preflight.collisionCount : 0) &&
    copies.every(({ path, sourcePath }) => isConflictCopyName(sourcePath!, path))
  )
}

const firstConnectExecutionSchema = z.object({
  token: sha256Schema,
  expectedManifestCursor: countSchema,
  expectedManifestSnapshotDigest: sha256Schema,
})

const recordShape = z.object({
  id: nonEmptyStringSchema,
  localPath: z.string().refine(isSafeSetupPath),
  remoteVaultId: nonEmptyStringSchema,
  remoteVaultName: nonEmptyStringSchema,
  mode: z.enum(['current_folder', 'separate_folder']),
  createdDestination: z.boolean().optional(),
  stage: z.enum(STAGES),
  preflight: preflightSummarySchema,
  createdAt: countSchema,
  updatedAt: countSchema,
  runId: nonEmptyStringSchema.optional(),
  selectiveRecoveryGateRunId: nonEmptyStringSchema.optional(),
  selectiveRecoveryGateState: z.enum(['binding_only', 'prerequisite_complete']).optional(),
  selectiveRecoveryCompletedRunId: nonEmptyStringSchema.optional(),
  recoveryArtifactPath: z.string().optional(),
  atomicInitialUpload: atomicUploadSchema.optional(),
  firstConnectExecution: firstConnectExecutionSchema.optional(),
  completionCounts: completionCountsSchema.optional(),
  convergenceEvidence: convergenceEvidenceSchema.optional(),
  lastError: z.string().optional(),
})

function runIdsAgree(setup: ConnectionSetupRecord): boolean {
  const { runId, selectiveRecoveryGateRunId: gate, selectiveRecoveryCompletedRunId: completed } = setup
  return (
    (gate === undefined) === (setup.selectiveRecoveryGateState === undefined) &&
    [gate, completed].every((id) => id === undefined || id === runId)
  )
}

function secretsAgree({
  stage,
  preflight,
  atomicInitialUpload,
  firstConnectExecution,
}: ConnectionSetupRecord): boolean {
  if (atomicInitialUpload) {
    if (stage === 'previewed' || stage === 'review_required' || !uploadMatches(atomicInitialUpload, preflight))
      return false
  }
  if (!firstConnectExecution || stage === 'review_required') return true
  return (
    stage !== 'previewed' &&
    preflight.risk !== 'upload_only' &&
    firstConnectExecution.expectedManifestCursor === preflight.manifestCursor &&
    firstConnectExecution.expectedManifestSnapshotDigest === preflight.manifestSnapshotDigest
  )
}

function completionAgrees(setup: ConnectionSetupRecord): boolean {
  const { stage, completionCounts: counts, convergenceEvidence: evidence } = setup
  if (stage !== 'activation_pending') return !counts && !evidence
  return counts !== undefined && evidence !== undefined && expectedTransferCounts(setup, counts, evidence)
}

const setupRecordSchema = recordShape.refine(
  (setup) => setup.updatedAt >= setup.createdAt && runIdsAgree(setup) && secretsAgree(setup) && completionAgrees(setup),
)

/** `null` for whatever can't be trusted. */
export const parseConnectionSetupRecord = (value: unknown): ConnectionSetupRecord | null =>
  setupRecordSchema.safeParse(value).data ?? null

export function isSafeSetupPath(path: string): boolean {
  try {
    return !/^(?:\/|[a-z]:\/?)$/.test(canonicalizeVaultPath(path))
  } catch {
    return false
  }
}

/** The setup as windows may see it. */
export function withoutSetupSecrets({
  atomicInitialUpload: _upload,
  firstConnectExecution: _execution,
  convergenceEvidence: _evidence,
  ...setup
}: ConnectionSetupRecord): ConnectionSetup {
  return setup
}
