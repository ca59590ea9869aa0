import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

export const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const CONTENT_START = 1 + NONCE_BYTES + TAG_BYTES
const FORMAT = 1

/** Format number, nonce, tag, content. */
export function seal(key: Uint8Array, text: string): Uint8Array {
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), content])
}

/** Throws when the text was sealed under another key or was changed. */
export function unseal(key: Uint8Array, sealed: Uint8Array): string {
  const bytes = Buffer.from(sealed)
  if (bytes[0] !== FORMAT || bytes.length < CONTENT_START) throw new Error('Not a sealed text')
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(1, 1 + NONCE_BYTES), {
    authTagLength: TAG_BYTES,
  })
  decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, CONTENT_START))
  return Buffer.concat([decipher.update(bytes.subarray(CONTENT_START)), decipher.final()]).toString('utf8')
}
