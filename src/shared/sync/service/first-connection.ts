import type { SyncTypeToggles } from '../sync-settings-store.ts'
import type { EligibilityReport } from './run-result.ts'
import type { BindingEndpoint, SyncRunSnapshot } from './runs.ts'

/** What connecting a folder to a cloud vault would mean, as both look now. */
export const PREFLIGHT_RISKS = [
  'remote_repair_blocked',
  'identical',
  'merge_safe',
  'merge_keep_both',
  'merge_blocked',
  'upload_only',
  'download_only',
  'empty',
] as const

export type PreflightRisk = (typeof PREFLIGHT_RISKS)[number]

export const PREFLIGHT_BLOCKED_REASONS = [
  'atomic_remote_commit_required',
  'conflicts_require_review',
  'remote_duplicate_repair_required',
] as const

export type PreflightBlockedReason = (typeof PREFLIGHT_BLOCKED_REASONS)[number]

export interface EffectiveSyncSettings {
  syncToggles: SyncTypeToggles
  excludedFolders: string[]
}

/** A few paths of each kind, for the user to look at. */
export interface RiskyPathExamples {
  limit: number
  localOnly: string[]
  remoteOnly: string[]
  collisions: string[]
  remoteDuplicates: string[]
  remoteRecoveries: string[]
  hasMore: boolean
}

interface PreflightEvidence {
  manifestCursor: number
  manifestSnapshotDigest: string
  localCount: number
  /** Paths. */
  remoteCount: number
  /** Everything in the cloud vault that is not deleted. */
  remoteBlobCount: number
  localBytes: number
  remoteBytes: number
  localDigest: string
  remoteDigest: string
  settingsDigest: string
  effectiveSettings: EffectiveSyncSettings
  risk: PreflightRisk
  mergeAllowed: boolean
  blockedReason?: PreflightBlockedReason
}

/** An inspection of both sides without its lists of paths. */
export interface PreflightReview extends PreflightEvidence {
  inspectedBytes: { local: number; remote: number }
  plannedTransferBytes: { upload: number; download: number }
  uploadBytes: number
  downloadBytes: number
  eligibility: EligibilityReport
  counts: {
    identical: number
    localOnly: number
    remoteOnly: number
    collisions: number
    remoteDuplicates: number
    remoteRecoveries: number
  }
  riskyPathExamples: RiskyPathExamples
}

/** What a setup keeps of the inspection that the user approved. */
export interface PreflightSummary extends PreflightEvidence {
  inspectedLocalBytes: number
  inspectedRemoteBytes: number
  plannedUploadBytes: number
  plannedDownloadBytes: number
  identicalCount: number
  localOnlyCount: number
  remoteOnlyCount: number
  collisionCount: number
  duplicateCount: number
  riskyPathExamples: RiskyPathExamples
}

export interface FirstConnectCompletionCounts {
  downloaded: number
  uploaded: number
  deletedLocally: number
  deletedFromCloud: number
  conflictsPreserved: number
  autoMerged: number
  unavailableCloudFiles?: number
}

/** What of a binding still has to reach the service or to be decided. */
export interface PendingSyncWork {
  /** False when it could not be counted. */
  available: boolean
  retryQueueCount: number
  stateQueueCount: number
  unsyncedStateCount: number
}

export type AtomicSetupMode = 'upload_only_v1' | 'merge_safe_v1'

/** The service's proof that a first upload appeared in the cloud vault as a whole. */
export interface AtomicUploadReceipt {
  protocol: 'initial_upload_v1'
  /** Without one it is "upload_only_v1". */
  setupMode?: AtomicSetupMode
  operationId: string
  /** Without one it is 0. */
  baseManifestCursor?: number
  finalManifestCursor: number
  itemCount: number
  totalBytes: number
  remoteDigest: string
  manifestSnapshotDigest: string
  finalManifestSnapshotDigest: string
  itemManifestDigest: string
  blobs: { ordinal: number; blobId: string; version: number; pathFingerprint: string; sizeBytes: number }[]
}

export type ConvergenceReason =
  | 'approved_cursor_changed'
  | 'endpoint_not_identical'
  | 'pull_failed'
  | 'push_failed'
  | 'remote_mutation_attempted'
  | 'deletion_pending'
  | 'conflict_pending'
  | 'eligibility_unresolved'
  | 'retry_queue_pending'
  | 'state_queue_pending'
  | 'sync_state_pending'
  | 'warning_present'
  | 'pending_work_unavailable'
  | 'atomic_receipt_invalid'

/** States that a first run brought both sides to the same state, or why it did not. */
export interface ConvergenceEvidence extends PendingSyncWork {
  approvedManifestCursor: number
  verifiedManifestCursor: number
  localFileCount: number
  remoteFileCount: number
  identicalFileCount: number
  /** The cloud vault lists them, but their contents are lost. */
  unavailableRemoteFileCount?: number
  verifiedAt: number
  reasons: ConvergenceReason[]
  /** Files that were changed here since; the next run sends them. */
  pendingLocalMutationCount?: number
  /** These two only after a first upload that appeared as a whole. */
  protocol?: 'initial_upload_v1'
  commitReceipt?: AtomicUploadReceipt
}

export type ConnectionSetupStage =
  | 'previewed'
  | 'confirmed'
  | 'snapshot_ready'
  | 'run_started'
  | 'activation_pending'
  | 'review_required'
  | 'recovery_required'

export type ConnectionMode = 'current_folder' | 'separate_folder'

/** A first connection under way, as windows see it. */
export interface ConnectionSetup extends BindingEndpoint {
  id: string
  remoteVaultName: string
  mode: ConnectionMode
  /** The folder was made for this connection. */
  createdDestination?: boolean
  stage: ConnectionSetupStage
  preflight: PreflightSummary
  createdAt: number
  updatedAt: number
  runId?: string
  recoveryArtifactPath?: string
  completionCounts?: FirstConnectCompletionCounts
  lastError?: string
}

export interface ConnectionReview {
  setup: ConnectionSetup
  plan: PreflightReview
}

/** Stored until the user has seen it. */
export interface ConnectionCompletion extends BindingEndpoint {
  state: 'activated'
  setupId: string
  counts: FirstConnectCompletionCounts
  message: 'Sync is now on'
}

export type ConnectionSetupStatus =
  | ConnectionCompletion
  | { state: 'running' | 'cancel_requested'; setup: ConnectionSetup; run: SyncRunSnapshot }
  | { state: 'review_required' | 'recovery_required'; setup: ConnectionSetup; run?: SyncRunSnapshot; message: string }

export type SetupReviewReason =
  | 'manifest_cursor'
  | 'manifest_snapshot_digest'
  | 'local_digest'
  | 'remote_digest'
  | 'settings_digest'
  | 'topology'
  | 'counts'
  | 'bytes'
  | 'endpoint_identity'
  | 'endpoint_binding'
  | 'revalidation_failed'
  | 'setup_state'

interface Refusal {
  ok: false
  error: string
  code?: string
}

/** What the service is asked with, as long as the user is signed in and the vault is unlocked. */
export interface SyncCredentials {
  vaultKey: Uint8Array
  sessionToken: string
  workerUrl: string
}

export interface PreviewConnectionRequest extends SyncCredentials, BindingEndpoint {
  mode: ConnectionMode
  remoteVaultName: string
}
export type PreviewConnectionResult = { ok: true; review: ConnectionReview } | Refusal

export interface ConfirmConnectionRequest extends SyncCredentials {
  setupId: string
}
export type ConfirmConnectionResult =
  | ({ ok: true; setupId: string; run: SyncRunSnapshot } & BindingEndpoint)
  | (Refusal & { recoveryRequired?: boolean; review?: ConnectionReview; reasons?: SetupReviewReason[] })

export type CancelConnectionResult =
  | { ok: true; disposition?: 'cleared' | 'cancel_requested'; status?: ConnectionSetupStatus }
  | Refusal

export type ConnectionStatusResult = { ok: true; status: ConnectionSetupStatus | null } | Refusal

export type RecoverConnectionRequest =
  | (ConfirmConnectionRequest & { action: 'resume' | 'review' })
  | { setupId: string; action: 'discard' | 'finalize' }
export type RecoverConnectionResult =
  | { ok: true; status: ConnectionSetupStatus | null; review?: ConnectionReview }
  | Refusal
