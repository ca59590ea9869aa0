import { ctr, gcm } from '@noble/ciphers/aes.js'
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

/** Adds to the sum the product of two blocks in the field of GCM. Uses up the second one. */
function addProduct(sum: Uint8Array, one: Uint8Array, other: Uint8Array) {
  for (let bit = 0; bit < 8 * BLOCK_BYTES; bit++) {
    if ((one[bit >> 3]! << (bit & 7)) & 128) for (const [index, byte] of other.entries()) sum[index]! ^= byte
    let carry = 0
    for (const [index, byte] of other.entries()) {
      other[index] = (byte >> 1) | carry
      carry = (byte & 1) << 7
    }
    if (carry) other[0]! ^= 0xe1
  }
}

/**
 * The cipher returns a tag only together with all of the text, except for additional data. A tag of the body as such
 * data differs from that of the body by one product: the hash key times the two blocks of lengths.
 */
function hasValidTag(key: Uint8Array, nonce: Uint8Array, body: Uint8Array, tag: Uint8Array) {
  const expected = gcm(key, nonce, body).encrypt(new Uint8Array())
  const hashKey = ctr(key, new Uint8Array(BLOCK_BYTES)).encrypt(new Uint8Array(BLOCK_BYTES))
  const lengths = new DataView(new ArrayBuffer(BLOCK_BYTES))
  for (const at of [0, 8]) lengths.setBigUint64(at, BigInt(body.length) * 8n)
  try {
    addProduct(expected, new Uint8Array(lengths.buffer), hashKey)
    return equalBytes(expected, tag)
  } finally {
    for (const secret of [hashKey, expected]) secret.fill(0)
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
