export { conflictStore } from './conflict-store.ts'
export { resolveSyncConflicts } from './resolve-sync-conflicts.ts'
