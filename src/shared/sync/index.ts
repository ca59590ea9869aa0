export { createSyncCrypto, SYNC_ARGON2_PARAMS, SYNC_KEY_BYTES } from './crypto.ts'
export type { CryptoPrimitives, SyncCrypto, SyncKeys } from './crypto.ts'
