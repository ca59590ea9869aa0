export { createSyncCrypto, SYNC_ARGON2_PARAMS, SYNC_KEY_BYTES } from './crypto.ts'
export type { CryptoPrimitives, SyncCrypto, SyncKeys } from './crypto.ts'
export { DEFAULT_SYNC_TYPE_TOGGLES, SyncSettingsStore } from './sync-settings-store.ts'
export type { SavedFolders, SyncPreferences, SyncSettingsAdapter, SyncTypeToggles } from './sync-settings-store.ts'
