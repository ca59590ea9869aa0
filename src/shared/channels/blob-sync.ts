import type { SavedFolders, SyncTypeToggles } from '../sync/index.ts'
import type {
  BindingControlResult,
  BindingControlsState,
  BindingEndpoint,
  BindVaultResult,
  ConflictChoice,
  ConflictDetail,
  ConflictRecord,
  ConflictVersions,
  CancelConnectionResult,
  ConfirmConnectionRequest,
  ConfirmConnectionResult,
  PreviewConnectionRequest,
  PreviewConnectionResult,
  RecoverConnectionRequest,
  RecoverConnectionResult,
  ConnectionStatusResult,
  DeletionDecisionGroup,
  DeletionDecisionRequest,
  DestructiveActionResult,
  DestructiveActionStatus,
  KeepWhatIsThereResult,
  RecoveryReview,
  StorageQuota,
  SyncActivityList,
  SyncBindingRef,
  SyncCancelResult,
  SyncHealthReport,
  SyncNowResult,
  SyncResult,
  SyncRunProgress,
  SyncRunSnapshot,
  SyncRunStartRequest,
  SyncSessionRecord,
  SyncStartResult,
} from '../sync/service/index.ts'
import { event, request } from './define.ts'

type Failure = { ok: false; error: string }

/** The signed-in account, and control of the blob sync engine. */
export const blobSyncChannels = {
  /** The origin of the sync service; null when none is set up for this copy of Yorv. */
  syncGetServiceOrigin: request<() => string | null>()('sync-get-service-origin'),
  /** Packs the open vault once a week. Asked after a sync pass that left nothing to do. */
  syncBackUpVault: request<() => SyncResult>()('sync-back-up-vault'),
  syncNow: request<(request: SyncRunStartRequest) => SyncNowResult>()('sync-now'),
  syncStartRun: request<(request: SyncRunStartRequest) => SyncStartResult>()('sync-start-run'),
  syncGetRunStatus: request<
    (runId?: string) => SyncRunSnapshot | null,
    (request: { runId?: string }) => SyncRunSnapshot | null
  >()('sync-get-run-status', (runId) => [{ runId }]),
  syncCancelRun: request<(runId: string) => SyncCancelResult, (request: { runId: string }) => SyncCancelResult>()(
    'sync-cancel-run',
    (runId) => [{ runId }],
  ),
  syncGetBindingControls: request<() => BindingControlsState>()('sync-get-binding-controls'),
  syncGetHealthEvidence: request<() => SyncHealthReport>()('sync-get-health-evidence'),
  syncListActivityHistory: request<(binding: BindingEndpoint) => SyncActivityList>()('sync-list-activity-history'),
  syncClearActivityHistory: request<(binding: BindingEndpoint) => boolean>()('sync-clear-activity-history'),
  syncSetQuotaSnapshot: request<
    (localPath: string, remoteVaultId: string, quota: StorageQuota | null) => boolean,
    (request: { localPath: string; remoteVaultId: string; quota: StorageQuota | null }) => boolean
  >()('sync-set-quota-snapshot', (localPath, remoteVaultId, quota) => [{ localPath, remoteVaultId, quota }]),
  syncAcknowledgeQuotaNotice: request<
    (localPath: string, remoteVaultId: string, blockedAt: number) => boolean,
    (request: { localPath: string; remoteVaultId: string; blockedAt: number }) => boolean
  >()('sync-acknowledge-quota-notice', (localPath, remoteVaultId, blockedAt) => [
    { localPath, remoteVaultId, blockedAt },
  ]),
  syncSetBindingPaused: request<
    (localPath: string, remoteVaultId: string, paused: boolean) => BindingControlResult,
    (request: BindingEndpoint & { paused: boolean }) => BindingControlResult
  >()('sync-set-binding-paused', (localPath, remoteVaultId, paused) => [{ localPath, remoteVaultId, paused }]),
  syncDisconnectBinding: request<
    (localPath: string, remoteVaultId: string) => BindingControlResult,
    (request: BindingEndpoint) => BindingControlResult
  >()('sync-disconnect-binding', (localPath, remoteVaultId) => [{ localPath, remoteVaultId }]),
  syncDeleteRemoteVault: request<
    (expectedUserId: string, remoteVaultId: string) => DestructiveActionResult,
    (request: { expectedUserId: string; remoteVaultId: string }) => DestructiveActionResult
  >()('sync-delete-remote-vault', (expectedUserId, remoteVaultId) => [{ expectedUserId, remoteVaultId }]),
  syncDeleteAccount: request<
    (expectedUserId: string) => DestructiveActionResult,
    (request: { expectedUserId: string }) => DestructiveActionResult
  >()('sync-delete-account', (expectedUserId) => [{ expectedUserId }]),
  syncGetDestructiveActionStatus: request<() => DestructiveActionStatus | null>()('sync-get-destructive-action-status'),
  syncPreviewConnection:
    request<(request: PreviewConnectionRequest) => PreviewConnectionResult>()('sync-preview-connection'),
  syncConfirmConnection:
    request<(request: ConfirmConnectionRequest) => ConfirmConnectionResult>()('sync-confirm-connection'),
  syncCancelConnection: request<
    (setupId: string) => CancelConnectionResult,
    (request: { setupId: string }) => CancelConnectionResult
  >()('sync-cancel-connection', (setupId) => [{ setupId }]),
  syncGetConnectionStatus: request<
    (setupId?: string) => ConnectionStatusResult,
    (request: { setupId?: string }) => ConnectionStatusResult
  >()('sync-get-connection-status', (setupId) => [{ setupId }]),
  syncRecoverConnection:
    request<(request: RecoverConnectionRequest) => RecoverConnectionResult>()('sync-recover-connection'),
  syncAcknowledgeConnection: request<(setupId: string) => SyncResult, (request: { setupId: string }) => SyncResult>()(
    'sync-acknowledge-connection',
    (setupId) => [{ setupId }],
  ),
  syncSaveSession: request<(session: Omit<SyncSessionRecord, 'savedAt'>) => SyncResult>()('sync-save-session'),
  syncLoadSession: request<() => SyncSessionRecord | null>()('sync-load-session'),
  syncHasSession: request<() => boolean>()('sync-has-session'),
  syncClearSession: request<() => SyncResult>()('sync-clear-session'),
  syncGetVaultConnections: request<() => Record<string, string>>()('sync-get-vault-connections'),
  syncBindVault: request<(localPath: string, remoteVaultId: string) => BindVaultResult>()('sync-bind-vault'),
  syncUnbindVault: request<(localPath: string) => BindingControlResult | Failure>()('sync-unbind-vault'),
  syncListDeletionDecisions: request<
    (localVaultPath: string, remoteVaultId: string) => { ok: true; decisions: DeletionDecisionGroup[] } | Failure,
    (request: SyncBindingRef) => { ok: true; decisions: DeletionDecisionGroup[] } | Failure
  >()('sync-list-deletion-decisions', (localVaultPath, remoteVaultId) => [{ localVaultPath, remoteVaultId }]),
  syncResolveDeletionDecision: request<(request: DeletionDecisionRequest) => { ok: true; changed: number } | Failure>()(
    'sync-resolve-deletion-decision',
  ),
  syncListConflicts: request<
    (localVaultPath: string, remoteVaultId: string) => { ok: true; conflicts: ConflictRecord[] } | Failure,
    (request: SyncBindingRef) => { ok: true; conflicts: ConflictRecord[] } | Failure
  >()('sync-list-conflicts', (localVaultPath, remoteVaultId) => [{ localVaultPath, remoteVaultId }]),
  syncGetConflictDetail:
    request<(request: SyncBindingRef & { id: string }) => { ok: true; detail: ConflictDetail } | Failure>()(
      'sync-get-conflict-detail',
    ),
  syncResolveConflict:
    request<
      (
        request: SyncBindingRef & { id: string; choice: ConflictChoice; versions: ConflictVersions },
      ) => { ok: true; record: ConflictRecord } | Failure
    >()('sync-resolve-conflict'),
  /** What an interrupted run has left for the user to look at, signed in or not. */
  syncListRecoveryReviews: request<() => RecoveryReview[]>()('sync-list-recovery-reviews'),
  /** Ends the review of a run. */
  syncKeepWhatIsThere: request<(runId: string) => KeepWhatIsThereResult>()('sync-keep-what-is-there'),
  syncGetTypeToggles: request<() => SyncTypeToggles>()('sync-get-type-toggles'),
  syncSetTypeToggles:
    request<(changed: Partial<SyncTypeToggles>) => { ok: true; toggles: SyncTypeToggles }>()('sync-set-type-toggles'),
  syncGetBlobId: request<(path: string) => string | null>()('sync-get-blob-id'),
  syncGetExcludedFolders: request<() => string[]>()('sync-get-excluded-folders'),
  syncSetExcludedFolders: request<(folders: string) => SavedFolders>()('sync-set-excluded-folders'),
  /** The weekly backup of this vault leaves out its large files from now on. */
  onBackupShortened: event<{ files: readonly string[] }>()('backup-shortened'),
  onStateSyncQueued: event()('state-sync-queued'),
  onSyncProgress: event<SyncRunProgress>()('sync:progress'),
  onSyncRunState: event<SyncRunSnapshot>()('sync:run-state'),
}
