export { HAS_VAULT_PASSWORD } from './account-keys.ts'
export { onceSignedIn } from './once-signed-in.ts'
export { followSyncLifecycle } from './sync-lifecycle.ts'
export { syncSessionStore } from './session-store.ts'
