import type {
  BindingEndpoint,
  ConflictChoice,
  ConnectionReview,
  ConnectionSetup,
  DeletionDecisionGroup,
  DeletionResolution,
  RecoverConnectionRequest,
  RemoteVault,
  StorageQuota,
  SyncRunSnapshot,
  SyncRunTrigger,
  SyncServiceClient,
} from '#shared/sync/service/index.ts'
import type { SyncResolutionTarget, SyncStatus } from '../blob/status/sync-status.ts'
import type { SyncSessionState } from './session-state.ts'

/**
 * Signing up, in and out. If an action fails, `errorMessage` is set, unless the action's description says that the
 * promise rejects.
 */
export interface AccountActions {
  doSignup(email: string, accountPassword: string): Promise<void>
  /** A confirmation link was opened: the program tries to sign in. What else the link says is not trusted. */
  completeConfirmation(): Promise<void>
  /** False when the mail could not be sent; `errorMessage` says why. */
  resendConfirmation(): Promise<boolean>
  checkConfirmation(): Promise<void>
  cancelConfirmation(): void

  requestPasswordReset(email: string): Promise<void>
  setPasswordResetToken(token: string): void
  resetPassword(newPassword: string): Promise<void>
  cancelPasswordReset(): void

  doLogin(email: string, accountPassword: string): Promise<void>
  /** Rejects on a wrong password. */
  unlockWithEncryptionPassword(encryptionPassword: string): Promise<void>
  /** Sets the first vault password. Rejects, and leaves everything as it was, when the account has one. */
  doSetVaultPassword(vaultPassword: string): Promise<void>
  doChangeAccountPassword(newPassword: string): Promise<void>
  doChangeEncryptionPassword(newPassword: string): Promise<void>
  /** Rejects with the main process's text when it refuses; the user then stays signed in. */
  doLogout(): Promise<void>

  fetchAccount(): Promise<void>
  /** Rejects, and sets `errorMessage`. The notes on this device stay. */
  deleteAccount(): Promise<void>

  /** Opens Settings at Account, with the e-mail filled in. */
  beginReauthentication(): void
  openSyncResolution(target?: SyncResolutionTarget | 'reauthenticate' | null): void
  clearSyncResolution(): void
}

/** What the main process knows of sync. Each refresh returns whether the state is confirmed to be current. */
export interface LifecycleActions {
  hydrateFromKeychain(): Promise<void>
  hydrateSyncLifecycle(): Promise<boolean>
  applySyncRunSnapshot(snapshot: SyncRunSnapshot | null): void
  reconcileSyncRun(): Promise<boolean>
  refreshVaultConnections(): Promise<boolean>
  refreshBindingControls(): Promise<boolean>
  refreshDestructiveActionStatus(): Promise<boolean>
  refreshSyncHealth(): Promise<boolean>
  refreshSyncActivityHistory(): Promise<boolean>
  refreshPendingConnection(): Promise<boolean>
  persistQuotaSnapshot(quota: StorageQuota | null): Promise<boolean>
  dismissQuotaToast(): void
}

export interface RunActions {
  connectedVaultIdFor(localPath: string | null): string | null
  /** Whether the open vault may be switched now. */
  canChangeSyncEndpoint(): boolean
  /** Resolves once the blob engine's run has ended. The live engine is only woken, and decides what there is to do. */
  runSync(options?: { trigger?: SyncRunTrigger }): Promise<void>
  scheduleAutoSync(trigger?: SyncRunTrigger): void
  cancelSync(): Promise<void>
  /** Goes on after the user has looked at what an interrupted run has left. */
  resumeInterruptedSync(): Promise<void>
}

/** The live connection to the service, which reports other devices' changes to the blob engine. */
export interface RealtimeActions {
  connectWs(): void
  disconnectWs(): void
  setBrowserOnline(online: boolean): void
  recoverOnline(): void
  resumeForegroundSync(trigger: SyncRunTrigger): void
  /** What the user's "Sync now" does; at most once a minute. */
  manualPull(): ManualPullAnswer
  /** The client of a cloud vault, by default the one that the open vault is connected to. */
  getSyncTransport(remoteVaultId?: string): SyncServiceClient
}

type ManualPullAnswer =
  | { ok: true }
  | { ok: false; reason: 'locked' }
  | { ok: false; reason: 'cooldown'; retryAfterMs: number }

/** The binding of the open vault. Those that return a promise reject with what to tell the user. */
export interface BindingActions {
  getSyncHealth(): SyncStatus
  isBindingPaused(localPath: string | null): boolean
  setSyncPaused(paused: boolean): Promise<void>
  disconnectCurrentVault(): Promise<void>
  clearSyncActivityHistory(): Promise<void>
}

/** Deletions and conflicts that wait for the user. Without a binding they are those of the open vault. */
export interface DecisionActions {
  refreshDeletionDecisions(): Promise<void>
  /** If this fails, `errorMessage` is set. */
  resolveDeletionDecision(decision: DeletionDecisionGroup, action: DeletionResolution): Promise<void>
  refreshConflicts(binding?: BindingEndpoint): Promise<void>
  loadConflictDetail(id: string, binding?: BindingEndpoint): Promise<void>
  resolveConflict(id: string, choice: ConflictChoice, binding?: BindingEndpoint): Promise<void>
}

export interface CloudVaultActions {
  fetchVaults(): Promise<void>
  createRemoteVault(name: string): Promise<RemoteVault>
  renameRemoteVault(vaultId: string, name: string): Promise<void>
  deleteRemoteVault(remoteVaultId: string): Promise<void>
}

/** The first sync of a folder. If it fails, `connectionSetupError` is set, too. */
export interface ConnectionActions {
  /** Prepares it, for the user to review. */
  connectToVault(remoteVaultId: string, localPath: string, mode?: ConnectionSetup['mode']): Promise<ConnectionReview>
  previewSeparateConnection(localPath: string): Promise<ConnectionReview>
  createNewRemoteVaultForPendingConnection(): Promise<ConnectionReview>
  confirmPendingConnection(): Promise<void>
  cancelPendingConnection(): Promise<void>
  recoverPendingConnection(action: RecoverConnectionRequest['action']): Promise<void>
  clearConnectionCompletion(): Promise<void>
}

export type SyncSessionStore = SyncSessionState &
  AccountActions &
  LifecycleActions &
  RunActions &
  RealtimeActions &
  BindingActions &
  DecisionActions &
  CloudVaultActions &
  ConnectionActions
