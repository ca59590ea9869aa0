import { gcm } from '@noble/ciphers/aes.js'
import { hkdf } from '@noble/hashes/hkdf.js'
import { hmac } from '@noble/hashes/hmac.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { createSyncCrypto } from '#shared/sync/index.ts'
import { argon2id } from './argon2.ts'

const randomBytes = (length: number) => crypto.getRandomValues(new Uint8Array(length))

/** The shared cryptography with synchronous primitives: the browser's own would make every step wait. */
export const syncCrypto = createSyncCrypto({
  randomBytes,
  argon2id,
  encrypt: (key, nonce, plaintext) => gcm(key, nonce).encrypt(plaintext),
  decrypt: (key, nonce, ciphertext) => gcm(key, nonce).decrypt(ciphertext),
  hkdf: (key, salt, info, length) => hkdf(sha256, key, salt, info, length),
  hmac: (key, data) => hmac(sha256, key, data),
})
