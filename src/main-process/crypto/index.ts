import { createCipheriv, createDecipheriv, createHmac, hkdfSync, randomBytes } from 'node:crypto'
import { Worker } from 'node:worker_threads'
import { processFile } from '#desktop/process-file.ts'
import { createSyncCrypto } from '#shared/sync/index.ts'

const TAG_BYTES = 16
/** Plain byte arrays: a Buffer may be a view on memory that others share. */
const bytes = (...parts: Uint8Array[]) => new Uint8Array(Buffer.concat(parts))

/** The shared cryptography with Node's primitives. */
export const syncCrypto = createSyncCrypto({
  randomBytes: (length) => bytes(randomBytes(length)),
  argon2id: (password, salt, options) =>
    new Promise((resolve, reject) => {
      const worker = new Worker(processFile('argon2'), { workerData: { password, salt, ...options } })
      worker.once('message', (derived: Uint8Array) => resolve(derived))
      worker.once('error', reject)
      worker.once('exit', (code) => reject(new Error(`The key derivation ended early (${code}).`)))
    }),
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
