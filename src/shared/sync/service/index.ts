export { type AccountInfo, createAccountClient, type DeletionOutcome } from './account-client.ts'
export {
  type BindingLeaseToken,
  createSyncBindingLease,
  sharedBindingLease,
  type SyncBindingLease,
  type SyncBindingRef,
} from './binding-lease.ts'

export { createSyncServiceClient, INITIAL_UPLOAD_PROTOCOL, type SyncServiceClient } from './blob-client.ts'
export type {
  AtomicUploadHandle,
  AtomicUploadItem,
  AtomicUploadPrepareRequest,
  AtomicUploadStatus,
  BlobTransport,
  DownloadedBlob,
  FileMetadataRecord,
  FolderRename,
  ManifestEntry,
  ManifestPage,
  TrashEntry,
} from './blobs.ts'
export { buildClientHeaders, configureSyncClientIdentity, isValidClientInstance } from './client-identity.ts'
export type { ConflictChoice, ConflictDetail, ConflictRecord, ConflictVersions } from './conflicts.ts'
export {
  type BindingControlResult,
  type BindingControlsState,
  type BindingRefusal,
  type BindVaultResult,
  emptyHealthReport,
  type SyncActivityEntry,
  type SyncActivityList,
  type SyncHealthReport,
  type SyncResult,
  type SyncSessionRecord,
} from './control.ts'
export {
  DELETION_RESOLUTIONS,
  type DeletionDecisionGroup,
  type DeletionDecisionRequest,
  type DeletionResolution,
} from './deletion-decisions.ts'
export {
  DESTRUCTIVE_PHASES,
  destructiveFailure,
  phaseReached,
  type DestructiveActionKind,
  type DestructiveActionResult,
  type DestructiveActionStatus,
  type DestructiveFailure,
  type DestructiveFailureCode,
  type DestructivePhase,
} from './destructive-action.ts'
export {
  type AtomicSetupMode,
  type AtomicUploadReceipt,
  type CancelConnectionResult,
  type ConfirmConnectionRequest,
  type ConfirmConnectionResult,
  type ConnectionCompletion,
  type ConnectionMode,
  type ConnectionReview,
  type ConnectionSetup,
  type ConnectionSetupStage,
  type ConnectionSetupStatus,
  type ConnectionStatusResult,
  type ConvergenceEvidence,
  type ConvergenceReason,
  type EffectiveSyncSettings,
  type FirstConnectCompletionCounts,
  type PendingSyncWork,
  PREFLIGHT_BLOCKED_REASONS,
  PREFLIGHT_RISKS,
  type PreflightBlockedReason,
  type PreflightReview,
  type PreflightRisk,
  type PreflightSummary,
  type PreviewConnectionRequest,
  type PreviewConnectionResult,
  type RecoverConnectionRequest,
  type RecoverConnectionResult,
  type RiskyPathExamples,
  type SetupReviewReason,
  type SyncCredentials,
} from './first-connection.ts'
export { type Fetcher, requestSyncService, type ServiceAccess } from './request.ts'
export {
  type ConflictResolution,
  type DeletionDecisionSummary,
  type DeletionDirection,
  type EligibilityReport,
  type IncompleteSubtree,
  type LocalFileChange,
  type PullFailure,
  type PushAuditEntry,
  type PushResult,
  type ResolutionAuditEntry,
  sameNameText,
  type SkipReason,
  type SkipRecord,
  type SyncPhaseRecord,
  type SyncRunDebugSummary,
  type SyncRunEffect,
  type SyncRunPhase,
  type SyncRunSuccess,
} from './run-result.ts'
export {
  type BindingEndpoint,
  isActiveRunState,
  SYNC_RUN_TRIGGERS,
  type SyncCancelResult,
  type SyncNowResult,
  type SyncRunConnection,
  type SyncRunError,
  type SyncRunProgress,
  type SyncRunResult,
  type SyncRunSnapshot,
  type SyncRunStartRequest,
  type SyncRunTrigger,
  type SyncStartResult,
  SYNC_RUN_ERROR_CODES,
  SYNC_RUN_PHASES,
} from './runs.ts'
export { createStateSyncClient, type StatePullPage, type StateSyncEntity } from './state-client.ts'
export {
  type StorageQuota,
  syncErrorText,
  TransportError,
  type TransportErrorCode,
  UNREACHABLE_TEXT,
} from './transport-error.ts'
export { createVaultsClient, type RemoteVault } from './vaults-client.ts'
export type { KeepWhatIsThereResult, RecoveryReview } from './recovery-review.ts'
