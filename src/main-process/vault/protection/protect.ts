import { basename } from 'node:path'
import { PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { syncCrypto } from '../../crypto/index.ts'
import {
  decodeLockFile,
  encodePrettyJson,
  hasProtectedFolderManifest,
  type LockFileHeader,
  sealProtectedLock,
} from './format.ts'
import { createProtectedKeyslots, type ProtectedKeyslots, type RecoveryQuestion, zeroFill } from './keyslots.ts'
import { findFreeProtectedPath, isManifestPath, isProtectedPath, listFilesWithModified, toSlashes } from './locate.ts'
import type { ChangingFiles, PathMove, ProtectionChange, ProtectionFiles, Refused } from './types.ts'

export interface ProtectRequest {
  sourcePath: string
  password: string
  recoveryQuestions?: RecoveryQuestion[]
}

/** How often a file may change under our hands before we give up on it. */
export const COPY_ATTEMPTS = 20

const refuse = (error: string): Refused => ({ success: false, error })
const quietly = (work: Promise<unknown>) => work.catch(() => {})

interface Sealed extends PathMove {
  header: LockFileHeader
  /** Of the plaintext when it was read. */
  changeToken: string
}

async function seal(files: ProtectionFiles, key: Uint8Array, move: PathMove, header: LockFileHeader): Promise<Sealed> {
  const { changeToken } = await files.stat(move.from)
  await files.writeFileBytes(move.to, sealProtectedLock(key, header, await files.readFileBytes(move.from)))
  return { ...move, header, changeToken }
}

/** Deletes a plaintext, but never one that was saved since it was sealed: its last words would be gone. */
async function deleteSealed(files: ChangingFiles, key: Uint8Array, sealed: Sealed): Promise<void> {
  let current = sealed
  for (let attempt = 0; attempt < COPY_ATTEMPTS; attempt++) {
    if (await files.giveWay(current, current.changeToken, key)) return
    const { modified } = await files.stat(current.from)
    current = await seal(files, key, current, { ...current.header, modified: modified.toISOString() })
  }
  throw new Error(`${basename(sealed.from)} keeps changing. Close it elsewhere and try again.`)
}

async function protectFile(
  files: ChangingFiles,
  source: string,
  modified: Date,
  key: Uint8Array,
  keyslot: ProtectedKeyslots,
): Promise<ProtectionChange> {
  const to = await findFreeProtectedPath(files, `${source}.yorv-lock`)
  const move = { from: source, to }
  try {
    const sealed = await seal(files, key, move, {
      kind: 'file',
      label: basename(source),
      protectedAt: new Date().toISOString(),
      keyslot,
      modified: modified.toISOString(),
    })
    await deleteSealed(files, key, sealed)
  } catch (error) {
    await quietly(files.deleteFile(to))
    throw error
  }
  return { success: true, path: to, syncReplacement: { createdPaths: [to], deletedPaths: [source] } }
}

async function protectFolder(
  files: ChangingFiles,
  folder: string,
  key: Uint8Array,
  keyslot: ProtectedKeyslots,
): Promise<ProtectionChange | Refused> {
  if (await hasProtectedFolderManifest(files, folder)) return refuse('This folder is already protected.')
  const entries = await listFilesWithModified(files, folder)
  if (entries.some(({ path }) => isProtectedPath(path) || isManifestPath(path))) {
    return refuse('This folder already contains protected items. Remove their protection first.')
  }

  const manifest = `${folder}/${PROTECTED_FOLDER_MANIFEST_NAME}`
  const written = [manifest]
  const sealed: Sealed[] = []
  const deleted: Sealed[] = []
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
    for (const { path, modified } of entries) {
      const to = `${path}.yorv-lock`
      written.push(to)
      sealed.push(await seal(files, key, { from: path, to }, { kind: 'entry', modified: modified.toISOString() }))
    }
    for (const entry of sealed) {
      await deleteSealed(files, key, entry)
      deleted.push(entry)
    }
  } catch (error) {
    // A lock file whose plaintext could not be written back is the only copy left: it stays, and so does its key.
    const kept = new Set<string>()
    for (const entry of deleted) if (!(await restore(files, key, entry))) kept.add(entry.to)
    if (kept.size) kept.add(manifest)
    for (const path of written) if (!kept.has(path)) await quietly(files.deleteFile(path))
    throw error
  }
  return {
    success: true,
    path: folder,
    syncReplacement: { createdPaths: written, deletedPaths: sealed.map(({ from }) => from) },
  }
}

async function restore(files: ChangingFiles, key: Uint8Array, { from, to }: PathMove): Promise<boolean> {
  try {
    await files.writeFileBytes(from, await readDecrypted(files, key, to))
    return await files.giveWay({ from: to, to: from }, undefined, key)
  } catch {
    return false
  }
}

/** Seals a file or a whole folder under a new key, and deletes what could be read before. */
export async function protectPath(
  files: ChangingFiles,
  { sourcePath, password, recoveryQuestions }: ProtectRequest,
): Promise<ProtectionChange | Refused> {
  if (password.trim().length < 8) return refuse('Password must be at least 8 characters.')
  const source = toSlashes(sourcePath)
  if (isProtectedPath(source) || isManifestPath(source)) return refuse('This item is already protected.')
  const key = syncCrypto.generateDataKey()
  try {
    const { isDirectory, modified } = await files.stat(source)
    const keyslot = await createProtectedKeyslots(key, password, recoveryQuestions)
    return isDirectory
      ? await protectFolder(files, source, key, keyslot)
      : await protectFile(files, source, modified, key, keyslot)
  } catch (error) {
    return refuse(errorText(error))
  } finally {
    zeroFill(key)
  }
}

export async function readDecrypted(files: ProtectionFiles, key: Uint8Array, lockPath: string): Promise<Uint8Array> {
  return syncCrypto.openEnvelope(key, decodeLockFile(await files.readFileBytes(lockPath)).body)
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
