import { PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { encodeLockFile, readLockFile } from '../files/index.ts'
import type { ProtectedKeyslots } from './keyslots.ts'
import type { ProtectionFiles } from './types.ts'

interface LockFileTimes {
  modified?: string
}

export type LockFileHeader = LockFileTimes &
  ({ kind: 'file'; label: string; protectedAt: string; keyslot: ProtectedKeyslots } | { kind: 'entry' })

export interface ProtectedFolderManifest {
  version: 2
  kind: 'yorv-protected-folder'
  label: string
  protectedAt: string
  keyslot: ProtectedKeyslots
  /** What other devices gave the folder, perhaps with other passwords. Some notes may still need them. */
  otherKeyslots?: ProtectedKeyslots[]
}

const utf8 = (bytes: Uint8Array) => new TextDecoder().decode(bytes)

export const sealProtectedLock = (key: Uint8Array, header: LockFileHeader, plaintext: Uint8Array) =>
  encodeLockFile(header, syncCrypto.sealEnvelope(key, plaintext))

export const decodeLockFile = (bytes: Uint8Array) => readLockFile<LockFileHeader>(bytes)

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
