import { event, request } from './define.ts'

/** Control of the blob sync engine. */
export const blobSyncChannels = {
  syncNow: request<(...args: any[]) => unknown>()('sync-now'),
  syncStartRun: request<(...args: any[]) => unknown>()('sync-start-run'),
  syncGetRunStatus: request<(runId?: string) => unknown, (request: { runId?: string }) => unknown>()(
    'sync-get-run-status',
    (runId) => [{ runId }],
  ),
  syncCancelRun: request<(runId: string) => unknown, (request: { runId: string }) => unknown>()(
    'sync-cancel-run',
    (runId) => [{ runId }],
  ),
  syncGetBindingControls: request<(...args: any[]) => unknown>()('sync-get-binding-controls'),
  syncGetHealthEvidence: request<(...args: any[]) => unknown>()('sync-get-health-evidence'),
  syncListActivityHistory: request<(...args: any[]) => unknown>()('sync-list-activity-history'),
  syncClearActivityHistory: request<(...args: any[]) => unknown>()('sync-clear-activity-history'),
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
  syncGetDestructiveActionStatus: request<(...args: any[]) => unknown>()('sync-get-destructive-action-status'),
  syncPreviewConnection: request<(...args: any[]) => unknown>()('sync-preview-connection'),
  syncConfirmConnection: request<(...args: any[]) => unknown>()('sync-confirm-connection'),
  syncCancelConnection: request<(setupId: string) => unknown, (request: { setupId: string }) => unknown>()(
    'sync-cancel-connection',
    (setupId) => [{ setupId }],
  ),
  syncGetConnectionStatus: request<(setupId?: string) => unknown, (request: { setupId?: string }) => unknown>()(
    'sync-get-connection-status',
    (setupId) => [{ setupId }],
  ),
  syncRecoverConnection: request<(...args: any[]) => unknown>()('sync-recover-connection'),
  syncAcknowledgeConnection: request<(setupId: string) => unknown, (request: { setupId: string }) => unknown>()(
    'sync-acknowledge-connection',
    (setupId) => [{ setupId }],
  ),
  syncSaveSession: request<(...args: any[]) => unknown>()('sync-save-session'),
  syncLoadSession: request<(...args: any[]) => unknown>()('sync-load-session'),
  syncHasSession: request<(...args: any[]) => unknown>()('sync-has-session'),
  syncClearSession: request<(...args: any[]) => unknown>()('sync-clear-session'),
  syncGetVaultConnections: request<(...args: any[]) => unknown>()('sync-get-vault-connections'),
  syncBindVault: request<(...args: any[]) => unknown>()('sync-bind-vault'),
  syncUnbindVault: request<(...args: any[]) => unknown>()('sync-unbind-vault'),
  syncListDeletionDecisions: request<
    (localVaultPath: string, remoteVaultId: string) => unknown,
    (request: { localVaultPath: string; remoteVaultId: string }) => unknown
  >()('sync-list-deletion-decisions', (localVaultPath, remoteVaultId) => [{ localVaultPath, remoteVaultId }]),
  syncResolveDeletionDecision: request<(...args: any[]) => unknown>()('sync-resolve-deletion-decision'),
  syncListConflicts: request<
    (localVaultPath: string, remoteVaultId: string) => unknown,
    (request: { localVaultPath: string; remoteVaultId: string }) => unknown
  >()('sync-list-conflicts', (localVaultPath, remoteVaultId) => [{ localVaultPath, remoteVaultId }]),
  syncGetConflictDetail: request<(...args: any[]) => unknown>()('sync-get-conflict-detail'),
  syncResolveConflict: request<(...args: any[]) => unknown>()('sync-resolve-conflict'),
  syncGetTypeToggles: request<(...args: any[]) => unknown>()('sync-get-type-toggles'),
  syncSetTypeToggles: request<(...args: any[]) => unknown>()('sync-set-type-toggles'),
  syncGetBlobId: request<(...args: any[]) => unknown>()('sync-get-blob-id'),
  syncGetExcludedFolders: request<(...args: any[]) => unknown>()('sync-get-excluded-folders'),
  syncSetExcludedFolders: request<(...args: any[]) => unknown>()('sync-set-excluded-folders'),
  onStateSyncQueued: event()('state-sync-queued'),
  onSyncProgress: event<unknown>()('sync:progress'),
  onSyncRunState: event<unknown>()('sync:run-state'),
}
