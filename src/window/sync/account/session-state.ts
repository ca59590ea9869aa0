import {
  type AccountInfo,
  type BindingEndpoint,
  type ConflictDetail,
  type ConflictRecord,
  type DeletionDecisionGroup,
  type DestructiveActionStatus,
  type RemoteVault,
  type StorageQuota,
  type SyncActivityEntry,
  type SyncHealthReport,
  type SyncRunProgress,
  type SyncRunSnapshot,
  type SyncSessionRecord,
} from '#shared/sync/service/index.ts'
import type { SyncRunOutcome } from '../blob/runs/run-outcome.ts'
import type { AuthStatus, SyncResolutionTarget } from '../blob/status/sync-status.ts'
import type { ConnectionState } from '../blob/transport/live-socket.ts'
import type { SchedulerState } from './sync-scheduler.ts'
import type { ConnectionCompletion, ConnectionReview, ConnectionSetupStatus } from '#shared/sync/service/index.ts'

/**
 * The signed-in account. It is replaced as a whole at every change. The master key and the vault key are null while
 * the vault is locked, the wrapped key and its salt until the account has a vault password.
 */
export type SyncSession = Omit<SyncSessionRecord, 'workerUrl' | 'savedAt'>

type PasswordResetStatus = 'requesting' | 'email_sent' | 'resetting' | 'done'

/** From the account password at sign-up. Proves who signed up once the address is confirmed. */
interface PendingSignupKeys {
  accountAuthKey: Uint8Array
}

/** What belongs to the account, and goes with it. */
interface AccountState {
  authStatus: AuthStatus
  session: SyncSession | null
  /** The last failure of an action, for the user. */
  errorMessage: string | null
  pendingConfirmationEmail: string | null
  pendingSignupKeys: PendingSignupKeys | null
  accountInfo: AccountInfo | null
  remoteVaults: RemoteVault[]
  quotaExceeded: StorageQuota | null
  destructiveActionStatus: DestructiveActionStatus | null

  // Whether the blob engine is syncing.
  syncing: boolean
  /** What the main process knows was read, so that the vault may be switched. */
  syncLifecycleHydrated: boolean
  activeRun: SyncRunSnapshot | null
  syncProgress: SyncRunProgress | null
  pendingChange: boolean
  /** The cloud vault's id by the local folder. */
  vaultConnections: Record<string, string>
  pausedBindings: BindingEndpoint[]
  /** What an interrupted run of the blob engine has left waits for a review. */
  isInterrupted: boolean
  syncControlPending: boolean
  pendingConnectionReview: ConnectionReview | null
  connectionSetupStatus: ConnectionSetupStatus | null
  connectionCompletion: ConnectionCompletion | null
  connectionSetupBusy: boolean
  connectionSetupError: string | null
  /** Deletions that a run held back. */
  pendingDeletionDecisions: DeletionDecisionGroup[]
  deletionDecisionResolving: boolean
  deletionDecisionsAvailable: boolean
  unresolvedConflicts: ConflictRecord[]
  selectedConflict: ConflictDetail | null
  /** Whose conflicts are listed: a folder may be reviewed before it is open. */
  conflictCenterBinding: BindingEndpoint | null
  conflictCenterBusy: boolean
  conflictCenterAvailable: boolean
  conflictCenterError: string | null
}

export interface SyncSessionState extends AccountState {
  /** The service that is set up for this copy of Yorv, or an empty text. */
  serviceOrigin: string
  /** The service of this session, which keeps its own when another is set up. Empty without any. */
  workerUrl: string
  /** The stored session was looked for. */
  hydrated: boolean
  vaultsLoading: boolean
  passwordResetToken: string | null
  passwordResetStatus: PasswordResetStatus | null
  /** Whom the Account screen asks to sign in again. */
  reauthenticationEmail: string | null
  syncResolutionTarget: SyncResolutionTarget | null
  browserOnline: boolean

  // The state of the blob engine's scheduler.
  schedulerState: SchedulerState
  lastSyncAt: number | null
  lastSyncResult: SyncRunOutcome | null
  /** Until this time of `performance.now()`, a sync that the user starts is refused. */
  manualPullCooldownUntil: number
  wsConnectionState: ConnectionState
  /** The live connection gave up. */
  wsReconnectExhausted: boolean
  wsReconnectExhaustedAt: number | null
  syncHealthEvidence: SyncHealthReport | null
  syncHistoryEntries: SyncActivityEntry[]
  syncHistoryBinding: BindingEndpoint | null
  syncHistoryLoading: boolean
  syncHistoryAvailable: boolean
  syncHistoryError: string | null
  syncHistoryIgnoredCorruptEntries: number
}

export const EMPTY_CONFLICT_CENTER = {
  unresolvedConflicts: [],
  selectedConflict: null,
  conflictCenterBinding: null,
  conflictCenterBusy: false,
  conflictCenterAvailable: true,
  conflictCenterError: null,
} satisfies Partial<AccountState>

/** The state after a sign-out or after the account was deleted. */
export const initialSyncSessionState: AccountState = {
  authStatus: 'logged_out',
  session: null,
  errorMessage: null,
  pendingConfirmationEmail: null,
  pendingSignupKeys: null,
  accountInfo: null,
  remoteVaults: [],
  quotaExceeded: null,
  destructiveActionStatus: null,
  syncing: false,
  syncLifecycleHydrated: true,
  activeRun: null,
  syncProgress: null,
  pendingChange: false,
  vaultConnections: {},
  pausedBindings: [],
  isInterrupted: false,
  syncControlPending: false,
  pendingConnectionReview: null,
  connectionSetupStatus: null,
  connectionCompletion: null,
  connectionSetupBusy: false,
  connectionSetupError: null,
  pendingDeletionDecisions: [],
  deletionDecisionResolving: false,
  deletionDecisionsAvailable: true,
  ...EMPTY_CONFLICT_CENTER,
}

export const newSyncSessionState = (): SyncSessionState => ({
  ...initialSyncSessionState,
  syncLifecycleHydrated: false,
  serviceOrigin: '',
  workerUrl: '',
  hydrated: false,
  vaultsLoading: false,
  passwordResetToken: null,
  passwordResetStatus: null,
  reauthenticationEmail: null,
  syncResolutionTarget: null,
  browserOnline: globalThis.navigator?.onLine !== false,
  schedulerState: 'idle',
  lastSyncAt: null,
  lastSyncResult: null,
  manualPullCooldownUntil: 0,
  wsConnectionState: 'disconnected',
  wsReconnectExhausted: false,
  wsReconnectExhaustedAt: null,
  syncHealthEvidence: null,
  syncHistoryEntries: [],
  syncHistoryBinding: null,
  syncHistoryLoading: false,
  syncHistoryAvailable: true,
  syncHistoryError: null,
  syncHistoryIgnoredCorruptEntries: 0,
})
