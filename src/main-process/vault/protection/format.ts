import { PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import type { ProtectedKeyslots } from './keyslots.ts'
import type { ProtectionFiles } from './types.ts'

/**
 * A lock file: 8 bytes magic, 1 byte version, 4 bytes header length (little-endian), header as JSON, and the
 * sealed text. People open these files for years: what is written here never changes its meaning.
 */
const PROTECTED_LOCK_MAGIC = 'YORVLOCK'
const PROTECTED_LOCK_VERSION = 2
const LOCK_VERSION_OFFSET = 8
const LOCK_LENGTH_OFFSET = 9
const LOCK_HEADER_OFFSET = 13
const LOCK_MAX_HEADER_BYTES = 1024 * 1024

export type LockFileHeader =
  | { kind: 'file'; label: string; protectedAt: string; keyslot: ProtectedKeyslots; modified?: string }
  | { kind: 'entry'; modified?: string }

export interface ProtectedFolderManifest {
  version: 2
  kind: 'yorv-protected-folder'
  label: string
  protectedAt: string
  keyslot: ProtectedKeyslots
}

const magic = new TextEncoder().encode(PROTECTED_LOCK_MAGIC)
const utf8 = (bytes: Uint8Array) => new TextDecoder().decode(bytes)

function encodeLockFile(header: LockFileHeader, body: Uint8Array): Uint8Array {
  const json = new TextEncoder().encode(JSON.stringify(header))
  const file = new Uint8Array(LOCK_HEADER_OFFSET + json.length + body.length)
  file.set(magic)
  file[LOCK_VERSION_OFFSET] = PROTECTED_LOCK_VERSION
  new DataView(file.buffer).setUint32(LOCK_LENGTH_OFFSET, json.length, true)
  file.set(json, LOCK_HEADER_OFFSET)
  file.set(body, LOCK_HEADER_OFFSET + json.length)
  return file
}

export const sealProtectedLock = (key: Uint8Array, header: LockFileHeader, plaintext: Uint8Array) =>
  encodeLockFile(header, syncCrypto.sealEnvelope(key, plaintext))

export const hasProtectedLockMagic = (bytes: Uint8Array) =>
  bytes.length >= LOCK_HEADER_OFFSET && magic.every((byte, at) => bytes[at] === byte)

export function decodeLockFile(bytes: Uint8Array): { header: LockFileHeader; body: Uint8Array } {
  if (!hasProtectedLockMagic(bytes)) throw new Error('Unsupported protected file format')
  if (bytes[LOCK_VERSION_OFFSET] !== PROTECTED_LOCK_VERSION) throw new Error('Unsupported protected file version')
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(LOCK_LENGTH_OFFSET, true)
  const end = LOCK_HEADER_OFFSET + length
  if (length === 0 || length > LOCK_MAX_HEADER_BYTES || end > bytes.length) {
    throw new Error('Corrupt protected file header')
  }
  const header = JSON.parse(utf8(bytes.subarray(LOCK_HEADER_OFFSET, end))) as LockFileHeader | null
  if (header?.kind !== 'entry' && header?.kind !== 'file') throw new Error('Corrupt protected file header')
  return { header, body: bytes.subarray(end) }
}

export const encodePrettyJson = (value: object) => new TextEncoder().encode(JSON.stringify(value, null, 2))

const manifestPath = (folder: string) => `${folder}/${PROTECTED_FOLDER_MANIFEST_NAME}`

export const hasProtectedFolderManifest = (files: ProtectionFiles, folder: string) => files.exists(manifestPath(folder))

export async function readProtectedFolderManifest(
  files: ProtectionFiles,
  folder: string,
): Promise<ProtectedFolderManifest> {
  const manifest = JSON.parse(utf8(await files.readFileBytes(manifestPath(folder))))
  if (manifest?.version !== 2 || manifest.kind !== 'yorv-protected-folder' || !manifest.keyslot?.password) {
    throw new Error('Unsupported protected folder manifest')
  }
  return manifest
}

export function looksLikeJson(bytes: Uint8Array): boolean {
  const first = bytes.find((byte) => byte !== 0x20 && byte !== 0x09 && byte !== 0x0d && byte !== 0x0a)
  return first === 0x7b
}
