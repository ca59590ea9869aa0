import type { RemoteVault, StorageQuota, SyncRunSnapshot, SyncRunTrigger } from '#shared/sync/service/index.ts'
import type { ConnectionReview, ConnectionSetup } from '#shared/sync/service/index.ts'
import type { SyncResolutionTarget, SyncSessionState } from './session-state.ts'

/** Signing up, in and out. A failure is told by `errorMessage`, unless it says that the promise rejects. */
export interface AccountActions {
  doSignup(email: string, accountPassword: string): Promise<void>
  /** A confirmation link was opened: tells the program to try to sign in. What else the link says is not trusted. */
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
  refreshBindingControls(): Promise<boolean>
  refreshDestructiveActionStatus(): Promise<boolean>
  refreshSyncHealth(): Promise<boolean>
  refreshSyncActivityHistory(): Promise<boolean>
  refreshPendingConnection(): Promise<boolean>
  persistQuotaSnapshot(quota: StorageQuota | null): Promise<boolean>
}

export interface RunActions {
  connectedVaultIdFor(localPath: string | null): string | null
  /** Whether the open vault may be switched now. */
  canChangeSyncEndpoint(): boolean
  /** Both wake the sync engine, which decides by itself what there is to do. */
  runSync(options?: { trigger?: SyncRunTrigger }): void
  scheduleAutoSync(trigger?: SyncRunTrigger): void
  setBrowserOnline(online: boolean): void
  recoverOnline(): void
}

export interface CloudVaultActions {
  fetchVaults(): Promise<void>
  createRemoteVault(name: string): Promise<RemoteVault>
  renameRemoteVault(vaultId: string, name: string): Promise<void>
  /** Prepares the first sync of a folder, for the user to review. */
  connectToVault(remoteVaultId: string, localPath: string, mode?: ConnectionSetup['mode']): Promise<ConnectionReview>
}

export type SyncSessionStore = SyncSessionState & AccountActions & LifecycleActions & RunActions & CloudVaultActions
