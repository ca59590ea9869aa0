import { basename, dirname } from 'node:path'
import { LOCKED_FILE_SUFFIX, PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { isSave } from '../files/index.ts'
import { decryptBeside } from './decrypt.ts'
import { failureText, isTooLarge, naming, ProtectionFailure, TooLarge } from './failure.ts'
import {
  decodeLockFile,
  encodePrettyJson,
  hasProtectedFolderManifest,
  type LockFileHeader,
  sealProtectedLock,
} from './format.ts'
import { createProtectedKeyslots, type ProtectedKeyslots, type RecoveryQuestion, zeroFill } from './keyslots.ts'
import {
  findFreeProtectedPath,
  isManifestPath,
  isProtectedPath,
  listFilesWithModified,
  listOpenFiles,
  toSlashes,
} from './locate.ts'
import { assertRoomForLock, deleteSealed, removeSavesIn, seal, type Sealed, sealRest } from './seal.ts'
import { READ_AT_ONCE, severalAtOnce } from './several-at-once.ts'
import { DELETED_AT_ONCE, noteUnfinished } from './unfinished.ts'
import type { ChangingFiles, PathMove, ProtectionChange, ProtectionFiles, Refused } from './types.ts'

export interface ProtectRequest {
  sourcePath: string
  password: string
  recoveryQuestions?: RecoveryQuestion[]
}

type OnProgress = (done: number, total: number) => void

const refuse = (error: string): Refused => ({ success: false, error })

/**
 * Undoes a protection that failed. Returns false if a text could not be written back: it stays encrypted, and so do its
 * keys. What is left over otherwise, since the disk refuses to delete it, is noted for the next attempt or start.
 */
async function takeBack(
  files: ChangingFiles,
  key: Uint8Array,
  root: string,
  copies: readonly PathMove[],
  deleted: ReadonlySet<string>,
): Promise<boolean> {
  const left: PathMove[] = []
  let areOpen = true
  await severalAtOnce(copies, READ_AT_ONCE, async (move) => {
    const { from, to } = move
    // What is at the path of a deleted file came later, and doesn't replace the copy.
    const isOpen = !deleted.has(from) && (await files.exists(from).catch(() => true))
    try {
      if (!(await files.exists(to))) return
      await (isOpen ? files.deleteFile(to) : decryptBeside(files, to, key, from))
    } catch {
      left.push(move)
      if (!isOpen) areOpen = false
    }
  })
  if (!areOpen) return false
  const noteLeft = () => noteUnfinished(files, { root, moves: left, isSealed: false })
  try {
    // First, since the copies that are left can't be opened without the folder's keys.
    if (left.length > 0) await noteLeft()
    const manifest = `${root}/${PROTECTED_FOLDER_MANIFEST_NAME}`
    if (await files.exists(manifest)) await files.deleteFile(manifest)
    if (left.length === 0) await files.unfinished.remove(root)
  } catch {
    await noteLeft().catch(() => {})
  }
  return true
}

const withState = (path: string, error: unknown, isBack: boolean) => {
  const text = failureText(path, error)
  return new ProtectionFailure(
    isBack ? text : `${text} Some of it is encrypted already, and opens with this password.`,
    { cause: error },
  )
}

async function protectFile(
  files: ChangingFiles,
  source: string,
  key: Uint8Array,
  keyslot: ProtectedKeyslots,
): Promise<ProtectionChange> {
  await assertRoomForLock(files, source)
  const move = { from: source, to: await findFreeProtectedPath(files, source + LOCKED_FILE_SUFFIX) }
  await noteUnfinished(files, { root: source, moves: [move], isSealed: false })
  const deleted = new Set<string>()
  try {
    const label = basename(source)
    const sealed = await seal(files, key, move, {
      kind: 'file',
      label,
      protectedAt: new Date().toISOString(),
      keyslot,
    })
    await noteUnfinished(files, { root: source, moves: [sealed], isSealed: true })
    await deleteSealed(files, key, sealed)
    deleted.add(source)
  } catch (error) {
    throw withState(source, error, await takeBack(files, key, source, [move], deleted))
  }
  await files.unfinished.remove(source).catch(() => {})
  await removeSavesIn(dirname(source), false)
  return { success: true, path: move.to, syncReplacement: { createdPaths: [move.to], deletedPaths: [source] } }
}

async function protectFolder(
  files: ChangingFiles,
  folder: string,
  key: Uint8Array,
  keyslot: ProtectedKeyslots,
  onProgress: OnProgress,
): Promise<ProtectionChange | Refused> {
  if (await hasProtectedFolderManifest(files, folder)) return refuse('This folder is already protected.')
  const entries = await listFilesWithModified(files, folder)
  if (entries.some(({ path }) => isProtectedPath(path) || isManifestPath(path))) {
    return refuse('This folder already contains protected items. Remove their protection first.')
  }
  const tooLarge = entries.filter((entry) => isTooLarge(entry) && !isSave(entry.name)).map(({ path }) => path)
  if (tooLarge.length > 0) return refuse(`${new TooLarge(tooLarge).message} Move such files out of the folder first.`)

  const manifest = `${folder}/${PROTECTED_FOLDER_MANIFEST_NAME}`
  const moves = (await listOpenFiles(folder)).map((from): PathMove => ({ from, to: from + LOCKED_FILE_SUFFIX }))
  for (const { from } of moves) await assertRoomForLock(files, from)
  await noteUnfinished(files, { root: folder, moves, isSealed: false })
  const deleted = new Set<string>()
  /** What other programs add meanwhile. */
  const later: PathMove[] = []
  try {
    await files.writeFileBytes(
      manifest,
      encodePrettyJson({
        version: 2,
        kind: 'yorv-protected-folder',
        label: basename(folder),
        protectedAt: new Date().toISOString(),
        keyslot,
      }),
    )
    const sealed: Sealed[] = []
    // Each file is handled twice, and counts as half done after the first time.
    const tell = (halves: number) => onProgress(Math.floor(halves / 2), moves.length)
    await severalAtOnce(moves, READ_AT_ONCE, async (move) => {
      const entry = await seal(files, key, move, { kind: 'entry' })
      tell(sealed.push(entry))
    })
    await noteUnfinished(files, { root: folder, moves: sealed, isSealed: true })
    let halves = sealed.length
    await severalAtOnce(sealed, DELETED_AT_ONCE, async (entry) => {
      await deleteSealed(files, key, entry)
      deleted.add(entry.from)
      tell(++halves)
    })
    await sealRest(files, folder, key, later)
  } catch (error) {
    for (const { from } of later) deleted.add(from)
    // A note that came back with the same text has the same copy.
    const copies = new Map([...moves, ...later].map((move) => [move.to, move]))
    throw withState(folder, error, await takeBack(files, key, folder, [...copies.values()], deleted))
  }
  await files.unfinished.remove(folder)
  return {
    success: true,
    path: folder,
    syncReplacement: {
      createdPaths: [manifest, ...new Set([...moves, ...later].map(({ to }) => to))],
      deletedPaths: [...new Set([...moves, ...later].map(({ from }) => from))],
    },
  }
}

/**
 * Seals a file or a whole folder under a new key, and deletes what could be read before.
 *
 * 1. No file is deleted whose last words are not sealed.
 * 2. What others write or add meanwhile is sealed, too.
 * 3. If anything fails, all is as before. A sealed file that can't be opened again stays, and so do its keys.
 * 4. What is about to happen is noted first, so that the next start can finish or undo it.
 */
export async function protectPath(
  files: ChangingFiles,
  { sourcePath, password, recoveryQuestions }: ProtectRequest,
  onProgress: OnProgress = () => {},
): Promise<ProtectionChange | Refused> {
  if (password.trim().length < 8) return refuse('Password must be at least 8 characters.')
  const source = toSlashes(sourcePath)
  if (isProtectedPath(source) || isManifestPath(source)) return refuse('This item is already protected.')
  const key = syncCrypto.generateDataKey()
  const protect = async () => {
    const { isDirectory, isSymbolicLink, size } = await files.stat(source)
    // Its words would stay readable where the link leads.
    if (isSymbolicLink) return refuse('This is a link to another file. Protect that file instead.')
    if (!isDirectory && isTooLarge({ size })) throw new TooLarge([source])
    const keyslot = await createProtectedKeyslots(key, password, recoveryQuestions)
    return isDirectory
      ? await protectFolder(files, source, key, keyslot, onProgress)
      : await protectFile(files, source, key, keyslot)
  }
  try {
    return await naming(source, protect)
  } catch (error) {
    return refuse(errorText(error))
  } finally {
    zeroFill(key)
  }
}

export async function writeEncrypted(
  files: ProtectionFiles,
  key: Uint8Array,
  lockPath: string,
  bytes: Uint8Array,
): Promise<void> {
  const header: LockFileHeader = (await files.exists(lockPath))
    ? decodeLockFile(await files.readFileBytes(lockPath)).header
    : { kind: 'entry' }
  await files.writeFileBytes(lockPath, sealProtectedLock(key, { ...header, modified: new Date().toISOString() }, bytes))
}
