export type { ConnectionCompletion } from '#shared/sync/service/index.ts'
export { onceSignedIn } from './once-signed-in.ts'
export { followSyncLifecycle } from './sync-lifecycle.ts'
export { syncSessionStore } from './session-store.ts'
