import { SYNC_KEY_BYTES } from '#shared/sync/index.ts'
import { syncCrypto } from './sync-crypto.ts'

function requireLength(key: Uint8Array, name: string) {
  if (key.length !== SYNC_KEY_BYTES) throw new Error(`${name} must be ${SYNC_KEY_BYTES} bytes`)
}

export const generateVaultKey = (): Uint8Array => syncCrypto.generateDataKey()

/** The form in which the service keeps the key that encrypts all of the user's data. */
export function wrapVaultKey(masterKey: Uint8Array, vaultKey: Uint8Array): Uint8Array {
  requireLength(masterKey, 'masterKey')
  requireLength(vaultKey, 'vaultKey')
  return syncCrypto.sealEnvelope(masterKey, vaultKey)
}

/** Throws 'aes/gcm: invalid ghash tag' for another vault password's master key. */
export function unwrapVaultKey(masterKey: Uint8Array, wrappedVaultKey: Uint8Array): Uint8Array {
  requireLength(masterKey, 'masterKey')
  const vaultKey = syncCrypto.openEnvelope(masterKey, wrappedVaultKey)
  if (vaultKey.length !== SYNC_KEY_BYTES) {
    throw new Error(`unwrapped vault key has unexpected length ${vaultKey.length}`)
  }
  return vaultKey
}
