import { syncCrypto } from '../../crypto/index.ts'
import {
  type KeySlot,
  type ProtectedKeyslots,
  type RecoveryKeySlot,
  unwrapProtectedContentKey,
  zeroFill,
} from './keyslots.ts'
import type { ProtectionSecret } from './types.ts'

/** The first form of protected items: one JSON file for a note or a whole folder. Read only; converted when opened. */
export interface EarlierContainer {
  version: 1
  kind: 'yorv-protected-file'
  label: string
  protectedAt: string
  rootIsDirectory: boolean
  password: KeySlot
  recovery?: RecoveryKeySlot
  ciphertextBase64: string
}

export interface ArchiveEntry {
  relativePath: string
  isDirectory: boolean
  contentBase64?: string
  modified?: string
}

export interface ProtectedArchive {
  version: 1
  rootName: string
  rootIsDirectory: boolean
  protectedAt: string
  entries: ArchiveEntry[]
}

const parseJson = (bytes: Uint8Array) => JSON.parse(new TextDecoder().decode(bytes))

export function parseProtectedFileJson(bytes: Uint8Array): EarlierContainer {
  const container = parseJson(bytes)
  if (container?.version !== 1 || container.kind !== 'yorv-protected-file') {
    throw new Error('Unsupported protected file format')
  }
  return container
}

export const protectedKeyslotsOf = ({ password, recovery }: EarlierContainer): ProtectedKeyslots =>
  recovery ? { password, recovery } : { password }

/** Paths come from inside a file that anybody may have made: none may leave its folder. */
function safeRelativePath(path: string): string {
  const segments = path.replaceAll('\\', '/').split('/')
  const refused =
    /^[a-z]:/i.test(path) ||
    segments.some((segment) => !segment || segment === '.' || segment === '..' || segment.includes('\0'))
  if (refused) throw new Error('Invalid path in protected archive')
  return segments.join('/')
}

export async function openProtectedArchive(
  container: EarlierContainer,
  secret: ProtectionSecret,
): Promise<{ archive: ProtectedArchive; contentKey: Uint8Array }> {
  const contentKey = await unwrapProtectedContentKey(protectedKeyslotsOf(container), secret)
  try {
    const sealed = new Uint8Array(Buffer.from(container.ciphertextBase64, 'base64'))
    const archive = parseJson(syncCrypto.openEnvelope(contentKey, sealed)) as ProtectedArchive
    if (archive.version !== 1) throw new Error('Unsupported protected archive format')
    // The root's name becomes a folder or file beside the container.
    if (safeRelativePath(archive.rootName).includes('/')) throw new Error('Invalid path in protected archive')
    const entries = archive.entries.map((entry) => ({ ...entry, relativePath: safeRelativePath(entry.relativePath) }))
    return { archive: { ...archive, entries }, contentKey }
  } catch (error) {
    zeroFill(contentKey)
    throw error
  }
}

export const contentOf = (entry: ArchiveEntry | undefined) =>
  new Uint8Array(Buffer.from(entry?.contentBase64 ?? '', 'base64'))
