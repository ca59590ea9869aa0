import { filesLockedBelow, isAtOrBelow, PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { createLocalFileSystem, encodeLockFile, withLockedFileAccess } from '../files/index.ts'
import { decodeLockFile, type ProtectedFolderManifest } from './format.ts'
import { unwrapProtectedContentKey, zeroFill } from './keyslots.ts'
import { listFilesWithModified } from './locate.ts'
import { READ_AT_ONCE, severalAtOnce } from './several-at-once.ts'
import type { ProtectionFiles, ProtectionSecret } from './types.ts'

// When two devices have given a folder different keys, sync keeps both. One password is the folder's own. Notes that
// were locked with another one are sealed anew as soon as the user has entered both.

const unlocked = createLocalFileSystem()

/** What the user has entered before the folder's own password, by folder. */
const entered = new Map<string, Uint8Array[]>()

export function forgetOtherKeys(path: string): void {
  for (const [folder, keys] of entered) {
    if (!isAtOrBelow(folder, path)) continue
    keys.forEach(zeroFill)
    entered.delete(folder)
  }
}

/** Returns whether the password is another one of the folder's. Its keys are kept until the folder is unlocked. */
export async function enterOtherPassword(
  folder: string,
  { otherKeyslots = [] }: ProtectedFolderManifest,
  secret: ProtectionSecret,
): Promise<boolean> {
  let isKnown = false
  for (const slots of otherKeyslots) {
    const key = await unwrapProtectedContentKey(slots, secret).catch(() => null)
    if (!key) continue
    entered.set(folder, [...(entered.get(folder) ?? []), key])
    isKnown = true
  }
  return isKnown
}

const isOpenedBy = (key: Uint8Array, envelope: Uint8Array): boolean => {
  try {
    syncCrypto.openEnvelope(key, envelope)
    return true
  } catch {
    return false
  }
}

async function findForeign(files: ProtectionFiles, folder: string, key: Uint8Array): Promise<string[]> {
  const present = new Map((await listFilesWithModified(files, folder)).map(({ path }) => [path, true]))
  const foreign: string[] = []
  await severalAtOnce(
    filesLockedBelow(`${folder}/${PROTECTED_FOLDER_MANIFEST_NAME}`, present),
    READ_AT_ONCE,
    async (path) => {
      try {
        const { header, body } = decodeLockFile(await files.readFileBytes(path))
        if (header.kind === 'entry' && !isOpenedBy(key, body)) foreign.push(path)
      } catch (error) {
        console.error('[protected-files] a locked file could not be read:', error)
      }
    },
  )
  return foreign
}

/** In one step under the file's lock, so that no save and no received version is replaced. */
const sealAnew = (path: string, key: Uint8Array, others: readonly Uint8Array[]): Promise<boolean> =>
  withLockedFileAccess([path], async () => {
    const { header, body } = decodeLockFile(await unlocked.readFileBytes(path))
    const other = others.find((known) => isOpenedBy(known, body))
    if (!other) return false
    await unlocked.writeFileBytes(path, encodeLockFile(header, syncCrypto.changeEnvelopeKey(other, key, body)))
    return true
  })

/** Seals notes with the folder's own key that were locked with another one. Returns those that stay locked. */
export async function adoptForeignNotes(
  files: ProtectionFiles,
  folder: string,
  manifest: ProtectedFolderManifest,
  key: Uint8Array,
  secret: ProtectionSecret,
): Promise<string[]> {
  if (!manifest.otherKeyslots) return []
  const foreign = await findForeign(files, folder, key)
  // Often the same password opens both.
  if (foreign.length > 0) await enterOtherPassword(folder, manifest, secret)
  const others = entered.get(folder) ?? []
  const left: string[] = []
  try {
    await severalAtOnce(foreign, READ_AT_ONCE, async (path) => {
      const isOpen = await sealAnew(path, key, others).catch((error) => {
        console.error('[protected-files] a note could not be sealed anew:', error)
        return false
      })
      if (!isOpen) left.push(path)
    })
  } finally {
    forgetOtherKeys(folder)
  }
  return left
}
