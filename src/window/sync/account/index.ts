export type { AuthenticatedAccount, SyncAuthClient } from './auth-client.ts'
export { authErrorMessage } from './auth-error-message.ts'
export type { ConnectionCompletion, ConnectionReview, ConnectionSetupStatus } from './connection-review.ts'
export { onceSignedIn } from './once-signed-in.ts'
export type { SyncSessionStore } from './session-actions.ts'
export type {
  AuthStatus,
  PasswordResetStatus,
  SyncResolutionTarget,
  SyncSession,
  SyncSessionState,
} from './session-state.ts'
export { followSyncLifecycle } from './sync-lifecycle.ts'
export { syncSessionStore } from './session-store.ts'
