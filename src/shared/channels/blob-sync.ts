import type { SyncTypeToggles } from '../sync/index.ts'
import { event, request } from './define.ts'

/** Control of the blob sync engine. */
export const blobSyncChannels = {
  syncNow: request<(...args: unknown[]) => unknown>()('sync-now'),
  syncStartRun: request<(...args: unknown[]) => unknown>()('sync-start-run'),
  syncGetRunStatus: request<(runId?: string) => unknown, (request: { runId?: string }) => unknown>()(
    'sync-get-run-status',
    (runId) => [{ runId }],
  ),
  syncCancelRun: request<(runId: string) => unknown, (request: { runId: string }) => unknown>()(
    'sync-cancel-run',
    (runId) => [{ runId }],
  ),
  syncGetBindingControls: request<(...args: unknown[]) => unknown>()('sync-get-binding-controls'),
  syncGetHealthEvidence: request<(...args: unknown[]) => unknown>()('sync-get-health-evidence'),
  syncListActivityHistory: request<(...args: unknown[]) => unknown>()('sync-list-activity-history'),
  syncClearActivityHistory: request<(...args: unknown[]) => unknown>()('sync-clear-activity-history'),
  syncSetQuotaSnapshot: request<
    (localPath: string, remoteVaultId: string, quota: unknown) => unknown,
    (request: { localPath: string; remoteVaultId: string; quota: unknown }) => unknown
  >()('sync-set-quota-snapshot', (localPath, remoteVaultId, quota) => [{ localPath, remoteVaultId, quota }]),
  syncAcknowledgeQuotaNotice: request<
    (localPath: string, remoteVaultId: string, blockedAt: number) => unknown,
    (request: { localPath: string; remoteVaultId: string; blockedAt: number }) => unknown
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
    (expectedUserId: string, remoteVaultId: string) => unknown,
    (request: { expectedUserId: string; remoteVaultId: string }) => unknown
  >()('sync-delete-remote-vault', (expectedUserId, remoteVaultId) => [{ expectedUserId, remoteVaultId }]),
  syncDeleteAccount: request<(expectedUserId: string) => unknown, (request: { expectedUserId: string }) => unknown>()(
    'sync-delete-account',
    (expectedUserId) => [{ expectedUserId }],
  ),
  syncGetDestructiveActionStatus: request<(...args: unknown[]) => unknown>()('sync-get-destructive-action-status'),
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
  syncSaveSession: request<(session: { encryptionSalt?: Uint8Array | null }) => unknown>()('sync-save-session'),
  syncLoadSession: request<(...args: unknown[]) => unknown>()('sync-load-session'),
  syncHasSession: request<(...args: unknown[]) => unknown>()('sync-has-session'),
  syncClearSession: request<(...args: unknown[]) => unknown>()('sync-clear-session'),
  syncGetVaultConnections: request<(...args: unknown[]) => unknown>()('sync-get-vault-connections'),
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
  syncGetTypeToggles: request<(...args: unknown[]) => unknown>()('sync-get-type-toggles'),
  syncSetTypeToggles: request<(changed: Partial<SyncTypeToggles>) => unknown>()('sync-set-type-toggles'),
  syncGetBlobId: request<(...args: unknown[]) => unknown>()('sync-get-blob-id'),
  syncGetExcludedFolders: request<(...args: unknown[]) => unknown>()('sync-get-excluded-folders'),
  syncSetExcludedFolders: request<(...args: unknown[]) => unknown>()('sync-set-excluded-folders'),
  onStateSyncQueued: event()('state-sync-queued'),
  onSyncProgress: event<unknown>()('sync:progress'),
  onSyncRunState: event<unknown>()('sync:run-state'),
}
