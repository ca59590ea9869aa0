import { getPlatformPort } from '#core/platform/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import type { AppBridge } from '#shared/channels/index.ts'
import {
  destructiveFailure,
  emptyHealthReport,
  type SyncRunSnapshot,
  type SyncSessionRecord,
} from '#shared/sync/service/index.ts'

type RequestMember = Extract<keyof AppBridge, `sync${string}`>
type Answer<Name extends RequestMember> = Awaited<ReturnType<AppBridge[Name]>>

/** What the port of a platform offers besides, or in place of, the calls of the bridge. */
export type SyncStorePort = typeof bridgePort & {
  /** Absent: yes. */
  canUseRealtime?(): boolean
}

/** Calls the bridge; a window without that member gets the neutral answer, or the error. */
const ask =
  <Name extends RequestMember>(name: Name, neutral: Answer<Name> | Error) =>
  async (...args: Parameters<AppBridge[Name]>): Promise<Answer<Name>> => {
    const member = findAppBridge()?.[name] as ((...args: unknown[]) => Promise<Answer<Name>>) | undefined
    if (member) return member(...args)
    if (neutral instanceof Error) throw neutral
    return neutral
  }

const has = (name: RequestMember) => () => Boolean(findAppBridge()?.[name])
const refused = (error: string) => ({ ok: false as const, error })

const NO_DECISIONS = 'sync deletion decision IPC not available'
const NO_CONFLICTS = 'Conflict Center IPC is unavailable.'

const clearSession = ask('syncClearSession', { ok: true })
const hasSession = ask('syncHasSession', true)
const loadSession = ask('syncLoadSession', null)
const listDeletionDecisions = ask('syncListDeletionDecisions', refused(NO_DECISIONS))

const bridgePort = {
  getServiceOrigin: ask('syncGetServiceOrigin', null),
  saveSession: ask('syncSaveSession', { ok: true }),
  async clearSession(): Promise<void> {
    const answer = await clearSession()
    if (!answer.ok) throw new Error(answer.error ?? 'Could not safely clear the sync session.')
  },
  async loadSession(): Promise<SyncSessionRecord | null> {
    const isStored = await hasSession().catch(() => false)
    return isStored ? loadSession().catch(() => null) : null
  },
  getVaultConnections: ask('syncGetVaultConnections', {}),

  canSyncNow: has('syncNow'),
  syncNow: ask('syncNow', new Error('sync IPC not available')),
  canManageSyncRuns: has('syncStartRun'),
  startSyncRun: ask('syncStartRun', new Error('sync run IPC not available')),
  getSyncRunStatus: ask('syncGetRunStatus', null),
  onSyncRunState: (listener: (run: SyncRunSnapshot) => void): (() => void) =>
    findAppBridge()?.onSyncRunState?.(listener) ?? (() => {}),
  cancelSyncRun: ask('syncCancelRun', {
    ok: false,
    code: 'run_not_found',
    message: 'That sync run is no longer available.',
  }),

  getBindingControls: ask('syncGetBindingControls', { pausedBindings: [], isInterrupted: false }),
  getSyncHealthEvidence: ask('syncGetHealthEvidence', emptyHealthReport(false)),
  listSyncActivityHistory: ask('syncListActivityHistory', {
    available: false,
    entries: [],
    ignoredCorruptEntries: 0,
  }),
  clearSyncActivityHistory: ask('syncClearActivityHistory', false),
  setSyncQuotaSnapshot: ask('syncSetQuotaSnapshot', false),
  acknowledgeSyncQuotaNotice: ask('syncAcknowledgeQuotaNotice', false),
  setBindingPaused: ask('syncSetBindingPaused', {
    ok: false,
    code: 'persistence_failed',
    message: 'Sync controls are unavailable.',
  }),
  disconnectBinding: ask('syncDisconnectBinding', {
    ok: false,
    code: 'persistence_failed',
    message: 'Safe disconnect is unavailable.',
  }),

  deleteRemoteVault: ask(
    'syncDeleteRemoteVault',
    destructiveFailure('remote_vault_delete', 'operation_busy', 'Safe cloud-vault deletion is unavailable.'),
  ),
  deleteAccount: ask(
    'syncDeleteAccount',
    destructiveFailure('account_delete', 'operation_busy', 'Safe account deletion is unavailable.'),
  ),
  getDestructiveActionStatus: ask('syncGetDestructiveActionStatus', null),

  canStageFirstConnect: has('syncPreviewConnection'),
  previewConnection: ask('syncPreviewConnection', refused('Safe connection preview is unavailable.')),
  confirmConnection: ask('syncConfirmConnection', refused('Safe connection activation is unavailable.')),
  cancelConnection: ask('syncCancelConnection', refused('Safe connection cancellation is unavailable.')),
  getConnectionStatus: ask('syncGetConnectionStatus', refused('Connection recovery status is unavailable.')),
  recoverConnection: ask('syncRecoverConnection', refused('Connection recovery actions are unavailable.')),
  acknowledgeConnection: ask(
    'syncAcknowledgeConnection',
    refused('Connection completion acknowledgement is unavailable.'),
  ),

  listDeletionDecisions: (localPath: string, remoteVaultId: string) =>
    listDeletionDecisions(localPath, remoteVaultId).catch(() => refused('failed to query sync deletion decisions')),
  resolveDeletionDecision: ask('syncResolveDeletionDecision', refused(NO_DECISIONS)),
  listConflicts: ask('syncListConflicts', refused(NO_CONFLICTS)),
  getConflictDetail: ask('syncGetConflictDetail', refused(NO_CONFLICTS)),
  resolveConflict: ask('syncResolveConflict', refused(NO_CONFLICTS)),
}

/** The main process, as the account's store knows it. Looked up at each use. */
export const syncStore = (): SyncStorePort => getPlatformPort<SyncStorePort>('syncStore') ?? bridgePort
