export { createSyncCrypto, type CryptoPrimitives, SYNC_ARGON2_PARAMS, SYNC_KEY_BYTES } from './crypto.ts'
export {
  DEFAULT_SYNC_TYPE_TOGGLES,
  type SavedFolders,
  type SyncSettingsAdapter,
  SyncSettingsStore,
  type SyncTypeToggles,
} from './sync-settings-store.ts'
