/**
 * A lock file: 8 bytes magic, 1 byte version, 4 bytes header length (little-endian), header as JSON, and the
 * sealed text. People open these files for years: what is written here never changes its meaning.
 */
const PROTECTED_LOCK_MAGIC = 'YORVLOCK'
const PROTECTED_LOCK_VERSION = 2
const LOCK_VERSION_OFFSET = 8
export const LOCK_LENGTH_OFFSET = 9
export const LOCK_HEADER_OFFSET = 13
export const LOCK_MAX_HEADER_BYTES = 1024 * 1024

const magic = new TextEncoder().encode(PROTECTED_LOCK_MAGIC)

export function encodeLockFile(header: object, body: Uint8Array): Uint8Array {
  const json = new TextEncoder().encode(JSON.stringify(header))
  const file = new Uint8Array(LOCK_HEADER_OFFSET + json.length + body.length)
  file.set(magic)
  file[LOCK_VERSION_OFFSET] = PROTECTED_LOCK_VERSION
  new DataView(file.buffer).setUint32(LOCK_LENGTH_OFFSET, json.length, true)
  file.set(json, LOCK_HEADER_OFFSET)
  file.set(body, LOCK_HEADER_OFFSET + json.length)
  return file
}

export const hasProtectedLockMagic = (bytes: Uint8Array) =>
  bytes.length >= LOCK_HEADER_OFFSET && magic.every((byte, at) => bytes[at] === byte)

/** Throws for other files. */
export function readLockFile<Header extends { kind: 'file' | 'entry' }>(
  bytes: Uint8Array,
): { header: Header; body: Uint8Array } {
  if (!hasProtectedLockMagic(bytes)) throw new Error('Unsupported protected file format')
  if (bytes[LOCK_VERSION_OFFSET] !== PROTECTED_LOCK_VERSION) throw new Error('Unsupported protected file version')
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(LOCK_LENGTH_OFFSET, true)
  const end = LOCK_HEADER_OFFSET + length
  if (length === 0 || length > LOCK_MAX_HEADER_BYTES || end > bytes.length) {
    throw new Error('Corrupt protected file header')
  }
  const header = JSON.parse(new TextDecoder().decode(bytes.subarray(LOCK_HEADER_OFFSET, end))) as Header | null
  if (header?.kind !== 'entry' && header?.kind !== 'file') throw new Error('Corrupt protected file header')
  return { header, body: bytes.subarray(end) }
}
