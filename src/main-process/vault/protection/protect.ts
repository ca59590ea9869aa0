import { basename, dirname } from 'node:path'
import { LOCKED_FILE_SUFFIX, PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { errorCode, errorText } from '#shared/result.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { isKeptOpen, removeInterruptedSaves, withLockedFileAccess } from '../files/index.ts'
import { decryptBeside, readDecrypted } from './decrypt.ts'
import {
  decodeLockFile,
  encodePrettyJson,
  hasProtectedFolderManifest,
  type LockFileHeader,
  sealProtectedLock,
} from './format.ts'
import { createProtectedKeyslots, type ProtectedKeyslots, type RecoveryQuestion, zeroFill } from './keyslots.ts'
import { COPY_ATTEMPTS, deleteText, keepsChanging, sealLaterLines } from './later-lines.ts'
import {
  findFreeProtectedPath,
  isManifestPath,
  isProtectedPath,
  listFilesWithModified,
  listOpenFiles,
  toSlashes,
} from './locate.ts'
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
const quietly = (work: Promise<unknown>) => work.catch(() => {})

/** File systems differ in how many bytes a name may have. */
async function hasRoomForLock(files: ProtectionFiles, path: string): Promise<boolean> {
  const status = await files.stat(path + LOCKED_FILE_SUFFIX).catch(errorCode)
  return status !== 'ENAMETOOLONG'
}

const nameTooLong = (path: string) => `This name is too long to be locked. Shorten it first: ${basename(path)}`

interface Sealed extends PathMove {
  header: LockFileHeader
  /** Of the plaintext when it was read. */
  changeToken: string
}

async function seal(files: ProtectionFiles, key: Uint8Array, move: PathMove, kind: LockFileHeader): Promise<Sealed> {
  const { changeToken, modified } = await files.stat(move.from)
  const header = { ...kind, modified: modified.toISOString() }
  await files.writeFileBytes(move.to, sealProtectedLock(key, header, await files.readFileBytes(move.from)))
  return { ...move, header, changeToken }
}

/** Deletes a plaintext, but never one that was saved since it was sealed: its last words would be gone. */
async function deleteSealed(files: ChangingFiles, key: Uint8Array, sealed: Sealed): Promise<void> {
  let current = sealed
  for (let attempt = 0; attempt < COPY_ATTEMPTS; attempt++) {
    if (await files.deleteOriginal(current, current.changeToken, key)) return
    if (await isKeptOpen(sealed.from, sealed.to)) break
    current = await seal(files, key, current, current.header)
  }
  // A program may add lines quicker than they can be sealed. Those that come now stay in the open file.
  const text = await readDecrypted(files, key, current.to)
  if (!(await deleteText(files, key, current, text))) throw new Error(keepsChanging(sealed.from))
}

/** Saves that a crash interrupted, perhaps in one of the notes that are sealed now. */
const removeSavesIn = (folder: string, recursive: boolean) =>
  withLockedFileAccess([folder], () => removeInterruptedSaves(folder, recursive)).catch((error) =>
    console.warn('[protected-files] interrupted saves could not be removed:', error),
  )

async function protectFile(
  files: ChangingFiles,
  source: string,
  key: Uint8Array,
  keyslot: ProtectedKeyslots,
): Promise<ProtectionChange> {
  if (!(await hasRoomForLock(files, source))) throw new Error(nameTooLong(source))
  const move = { from: source, to: await findFreeProtectedPath(files, source + LOCKED_FILE_SUFFIX) }
  await noteUnfinished(files, { root: source, moves: [move], isSealed: false })
  let isDeleted = false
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
    isDeleted = true
    for (let look = 0; (await files.exists(source)) && (await sealLaterLines(files, key, move)); look++) {
      if (look === COPY_ATTEMPTS) throw new Error(keepsChanging(source))
    }
  } catch (error) {
    await undo(files, key, move, isDeleted)
    throw error
  } finally {
    await quietly(files.unfinished.remove(source))
  }
  await removeSavesIn(dirname(source), false)
  return { success: true, path: move.to, syncReplacement: { createdPaths: [move.to], deletedPaths: [source] } }
}

/** Seals what is open in a protected folder. Other programs may go on adding files, so it looks until there is none. */
async function sealRest(
  files: ChangingFiles,
  folder: string,
  key: Uint8Array,
  done: PathMove[],
  mustSeal: (path: string) => boolean = () => true,
): Promise<void> {
  const tooLong = new Set<string>()
  for (let look = 0; look < COPY_ATTEMPTS; look++) {
    const open = (await listOpenFiles(files, folder)).filter(({ path }) => !tooLong.has(path) && mustSeal(path))
    if (!open.length) {
      await removeSavesIn(folder, true)
      for (const path of tooLong) throw new Error(nameTooLong(path))
      return
    }
    const sealAs = async (from: string, to: string) => {
      const move = { from, to }
      const sealed = await seal(files, key, move, { kind: 'entry' })
      try {
        await deleteSealed(files, key, sealed)
      } catch (error) {
        await undo(files, key, move, false)
        throw error
      }
      done.push(move)
    }
    const taken: string[] = []
    const failures: unknown[] = []
    await severalAtOnce(open, READ_AT_ONCE, async ({ path }) => {
      // The other files are sealed first.
      if (!(await hasRoomForLock(files, path))) tooLong.add(path)
      else if (await files.exists(path + LOCKED_FILE_SUFFIX)) taken.push(path)
      else await sealAs(path, path + LOCKED_FILE_SUFFIX)
    })
    // One after the other, so that no two get the same free name.
    for (const path of taken) {
      try {
        const move = { from: path, to: path + LOCKED_FILE_SUFFIX }
        if (!(await sealLaterLines(files, key, move))) {
          await sealAs(path, (await findFreeProtectedPath(files, path, LOCKED_FILE_SUFFIX)) + LOCKED_FILE_SUFFIX)
        } else if (!done.some(({ to }) => to === move.to)) done.push(move)
      } catch (error) {
        failures.push(error)
      }
    }
    if (failures.length > 0) throw failures[0]
  }
  throw new Error('Files keep coming into this folder. Stop what adds them and try again.')
}

/**
 * Seals what is open in a folder that was unlocked, and adds it to `sealed`. Other devices and programs add files without
 * having the key, and the program may have been interrupted while it protected the folder.
 */
export async function finishProtection(
  files: ChangingFiles,
  folder: string,
  key: Uint8Array,
  sealed: PathMove[],
): Promise<void> {
  const isInterrupted = files.unfinished.has(folder)
  // Hidden files that came later belong to programs that are at work there.
  const mustSeal = (path: string) => isInterrupted || !path.includes('/.', folder.length)
  if (!isInterrupted && !(await listOpenFiles(files, folder)).some(({ path }) => mustSeal(path))) return
  await sealRest(files, folder, key, sealed, mustSeal)
  await files.unfinished.remove(folder)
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

  const manifest = `${folder}/${PROTECTED_FOLDER_MANIFEST_NAME}`
  const moves: PathMove[] = (await listOpenFiles(files, folder)).map(({ path }) => ({
    from: path,
    to: path + LOCKED_FILE_SUFFIX,
  }))
  for (const { from } of moves) if (!(await hasRoomForLock(files, from))) return refuse(nameTooLong(from))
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
    // A lock file whose plaintext could not be written back is the only copy left: it stays, and so does its key.
    let isNeeded = false
    for (const move of moves) if (!(await undo(files, key, move, deleted.has(move.from)))) isNeeded = true
    for (const move of later) if (!(await undo(files, key, move, true))) isNeeded = true
    if (!isNeeded) {
      await quietly(files.deleteFile(manifest))
      await quietly(files.unfinished.remove(folder))
    }
    throw error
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
 * Returns whether the sealed copy is no longer needed. Once the plain file was deleted, what is at its path came later and
 * doesn't replace the copy.
 */
async function undo(files: ChangingFiles, key: Uint8Array, { from, to }: PathMove, isDeleted: boolean) {
  try {
    if (!(await files.exists(to))) return true
    if (!isDeleted && (await files.exists(from))) await quietly(files.deleteFile(to))
    else await decryptBeside(files, to, key, from)
    return true
  } catch {
    return false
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
  try {
    const { isDirectory, isSymbolicLink } = await files.stat(source)
    // Its words would stay readable where the link leads.
    if (isSymbolicLink) return refuse('This is a link to another file. Protect that file instead.')
    const keyslot = await createProtectedKeyslots(key, password, recoveryQuestions)
    return isDirectory
      ? await protectFolder(files, source, key, keyslot, onProgress)
      : await protectFile(files, source, key, keyslot)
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
