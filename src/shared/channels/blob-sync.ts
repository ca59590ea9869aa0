import type { SavedFolders, SyncTypeToggles } from '../sync/index.ts'
import type {
  BindingControlsState,
  BindingEndpoint,
  DestructiveActionResult,
  DestructiveActionStatus,
  StorageQuota,
  SyncActivityList,
  SyncCancelResult,
  SyncHealthReport,
  SyncResult,
  SyncRunProgress,
  SyncRunSnapshot,
  SyncSessionRecord,
  SyncStartResult,
} from '../sync/service/index.ts'
import { event, request } from './define.ts'

/** The signed-in account, and control of the blob sync engine. */
export const blobSyncChannels = {
  /** The origin of the sync service; null when none is set up for this copy of Yorv. */
  syncGetServiceOrigin: request<() => string | null>()('sync-get-service-origin'),
  /** Packs the open vault once a week. Asked after a sync pass that left nothing to do. */
  syncBackUpVault: request<() => SyncResult>()('sync-back-up-vault'),
  syncNow: request<(...args: unknown[]) => unknown>()('sync-now'),
  syncStartRun: request<(request: unknown) => SyncStartResult>()('sync-start-run'),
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
    (localPath: string, remoteVaultId: string, paused: boolean) => unknown,
    (request: { localPath: string; remoteVaultId: string; paused: boolean }) => unknown
  >()('sync-set-binding-paused', (localPath, remoteVaultId, paused) => [{ localPath, remoteVaultId, paused }]),
  syncDisconnectBinding: request<
    (localPath: string, remoteVaultId: string) => unknown,
    (request: { localPath: string; remoteVaultId: string }) => unknown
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
  syncPreviewConnection: request<(...args: unknown[]) => unknown>()('sync-preview-connection'),
  syncConfirmConnection: request<(...args: unknown[]) => unknown>()('sync-confirm-connection'),
  syncCancelConnection: request<(setupId: string) => unknown, (request: { setupId: string }) => unknown>()(
    'sync-cancel-connection',
    (setupId) => [{ setupId }],
  ),
  syncGetConnectionStatus: request<(setupId?: string) => unknown, (request: { setupId?: string }) => unknown>()(
    'sync-get-connection-status',
    (setupId) => [{ setupId }],
  ),
  syncRecoverConnection: request<(...args: unknown[]) => unknown>()('sync-recover-connection'),
  syncAcknowledgeConnection: request<(setupId: string) => unknown, (request: { setupId: string }) => unknown>()(
    'sync-acknowledge-connection',
    (setupId) => [{ setupId }],
  ),
  syncSaveSession: request<(session: Omit<SyncSessionRecord, 'savedAt'>) => SyncResult>()('sync-save-session'),
  syncLoadSession: request<() => SyncSessionRecord | null>()('sync-load-session'),
  syncHasSession: request<() => boolean>()('sync-has-session'),
  syncClearSession: request<() => SyncResult>()('sync-clear-session'),
  syncGetVaultConnections: request<() => Record<string, string>>()('sync-get-vault-connections'),
  syncBindVault: request<(...args: unknown[]) => unknown>()('sync-bind-vault'),
  syncUnbindVault: request<(...args: unknown[]) => unknown>()('sync-unbind-vault'),
  syncListDeletionDecisions: request<
    (localVaultPath: string, remoteVaultId: string) => unknown,
    (request: { localVaultPath: string; remoteVaultId: string }) => unknown
  >()('sync-list-deletion-decisions', (localVaultPath, remoteVaultId) => [{ localVaultPath, remoteVaultId }]),
  syncResolveDeletionDecision: request<(...args: unknown[]) => unknown>()('sync-resolve-deletion-decision'),
  syncListConflicts: request<
    (localVaultPath: string, remoteVaultId: string) => unknown,
    (request: { localVaultPath: string; remoteVaultId: string }) => unknown
  >()('sync-list-conflicts', (localVaultPath, remoteVaultId) => [{ localVaultPath, remoteVaultId }]),
  syncGetConflictDetail: request<(...args: unknown[]) => unknown>()('sync-get-conflict-detail'),
  syncResolveConflict: request<(...args: unknown[]) => unknown>()('sync-resolve-conflict'),
  syncGetTypeToggles: request<() => SyncTypeToggles>()('sync-get-type-toggles'),
  syncSetTypeToggles:
    request<(changed: Partial<SyncTypeToggles>) => { ok: true; toggles: SyncTypeToggles }>()('sync-set-type-toggles'),
  syncGetBlobId: request<(...args: unknown[]) => unknown>()('sync-get-blob-id'),
  syncGetExcludedFolders: request<() => string[]>()('sync-get-excluded-folders'),
  syncSetExcludedFolders: request<(folders: string) => SavedFolders>()('sync-set-excluded-folders'),
  onStateSyncQueued: event()('state-sync-queued'),
  onSyncProgress: event<SyncRunProgress>()('sync:progress'),
  onSyncRunState: event<SyncRunSnapshot>()('sync:run-state'),
}
