import { createCipheriv, createDecipheriv, createHmac, hkdfSync, randomBytes } from 'node:crypto'
import { callJobs } from '#desktop/worker-jobs.ts'
import { createSyncCrypto, type CryptoPrimitives } from '#shared/sync/index.ts'

const TAG_BYTES = 16
/** Plain byte arrays: a Buffer may be a view on memory that others share. */
const bytes = (...parts: Uint8Array[]) => new Uint8Array(Buffer.concat(parts))

/** The shared cryptography with Node's primitives. */
export const syncCrypto = createSyncCrypto({
  randomBytes: (length) => bytes(randomBytes(length)),
  async argon2id(password, salt, options) {
    // A worker of its own, which takes password and key from memory as it ends.
    const { argon2id, close } = callJobs<Pick<CryptoPrimitives, 'argon2id'>>('argon2', null, ['argon2id'])
    try {
      return await argon2id(password, salt, options)
    } finally {
      await close()
    }
  },
  encrypt(key, nonce, plaintext) {
    const cipher = createCipheriv('aes-256-gcm', key, nonce)
    return bytes(cipher.update(plaintext), cipher.final(), cipher.getAuthTag())
  },
  decrypt(key, nonce, ciphertext) {
    const end = ciphertext.length - TAG_BYTES
    const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
    decipher.setAuthTag(ciphertext.subarray(end))
    return bytes(decipher.update(ciphertext.subarray(0, end)), decipher.final())
  },
  hkdf: (key, salt, info, length) => new Uint8Array(hkdfSync('sha256', key, salt, info, length)),
  hmac: (key, data) => bytes(createHmac('sha256', key).update(data).digest()),
})
