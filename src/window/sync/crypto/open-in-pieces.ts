import { GHASH } from '@noble/ciphers/_polyval.js'
import { ctr } from '@noble/ciphers/aes.js'
import { equalBytes } from '@noble/ciphers/utils.js'
import { SYNC_KEY_BYTES } from '#shared/sync/index.ts'

const NONCE_BYTES = 12
const TAG_BYTES = 16
const BLOCK_BYTES = 16
const PIECE_BYTES = 65_536
/** The cipher counts blocks in 32 bits, and two of them are not the text's. */
const MOST_BODY_BYTES = (2 ** 32 - 3) * BLOCK_BYTES

/** The cipher's block for the nonce and a counter. */
function counterBlock(nonce: Uint8Array, counter: number) {
  const block = new Uint8Array(BLOCK_BYTES)
  block.set(nonce)
  new DataView(block.buffer).setUint32(NONCE_BYTES, counter)
  return block
}

/** No additional data, and the body's length in bits. */
function lengthBlock(bodyBytes: number) {
  const block = new Uint8Array(BLOCK_BYTES)
  new DataView(block.buffer).setBigUint64(8, BigInt(bodyBytes) * 8n)
  return block
}

function hasValidTag(key: Uint8Array, nonce: Uint8Array, body: Uint8Array, tag: Uint8Array) {
  const hashKey = ctr(key, new Uint8Array(BLOCK_BYTES)).encrypt(new Uint8Array(BLOCK_BYTES))
  const mask = ctr(key, counterBlock(nonce, 1)).encrypt(new Uint8Array(BLOCK_BYTES))
  const hash = new GHASH(hashKey, body.length + BLOCK_BYTES)
  for (let at = 0; at < body.length; at += PIECE_BYTES) hash.update(body.subarray(at, at + PIECE_BYTES))
  const expected = hash.update(lengthBlock(body.length)).digest()
  for (const [index, byte] of mask.entries()) expected[index]! ^= byte
  try {
    return equalBytes(expected, tag)
  } finally {
    for (const secret of [hashKey, mask, expected]) secret.fill(0)
    hash.destroy()
  }
}

/**
 * Opens an envelope without holding all of its text at once: the whole is verified first, then each piece of 64 KiB is
 * decrypted as the previous one has been taken. The pieces belong to the caller.
 */
export function openEnvelopeInPieces(
  key: Uint8Array,
  envelope: Uint8Array,
  onPiece: (piece: Uint8Array) => void,
): void {
  if (key.length !== SYNC_KEY_BYTES) throw new Error(`key must be ${SYNC_KEY_BYTES} bytes`)
  if (envelope.length < NONCE_BYTES + TAG_BYTES) throw new Error('ciphertext too short')
  // Shared memory could change between verification and decryption.
  const bytes = envelope.buffer instanceof ArrayBuffer ? envelope : envelope.slice()
  const nonce = bytes.subarray(0, NONCE_BYTES)
  const body = bytes.subarray(NONCE_BYTES, -TAG_BYTES)
  if (body.length > MOST_BODY_BYTES) throw new Error('ciphertext too long')
  if (!hasValidTag(key, nonce, body, bytes.subarray(-TAG_BYTES))) throw new Error('aes/gcm: invalid ghash tag')
  for (let at = 0; at < body.length; at += PIECE_BYTES) {
    const counter = counterBlock(nonce, 2 + at / BLOCK_BYTES)
    onPiece(ctr(key, counter).decrypt(body.subarray(at, at + PIECE_BYTES)))
  }
}
