export { decryptFileMetadata, encryptFileMetadata } from './file-metadata.ts'
export { openEnvelopeInPieces } from './open-in-pieces.ts'
export { syncCrypto } from './sync-crypto.ts'
export { generateVaultKey, unwrapVaultKey, wrapVaultKey } from './vault-key.ts'
