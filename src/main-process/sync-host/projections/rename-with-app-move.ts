import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { isAtOrBelow, pathIdentityKey, toVaultRelativePath } from '#shared/paths/index.ts'
import { FoundationAppMoveError, sameSyncRoot, type RegistryEntry } from '#shared/sync/binding/index.ts'
import type { AppMove } from '#shared/sync/projections.ts'
import { SYNC_TREE_LIMITS, syncPathClass, SyncTreeScanner } from '#shared/sync/tree/index.ts'
import type { IndexDatabase } from '../../database/index.ts'
import { inspectSyncRoot, runOwnedFileWork, type FileApi } from '../../vault/files/index.ts'
import { openAppMoveJournal, type AppMoveJournal } from './app-move-journal.ts'

const refuse = (code: string): never => {
  throw new FoundationAppMoveError(code)
}

/**
 * Renames something in a connected folder, and first records the contents of all files that this concerns, so that the
 * engine sends it as a move. `rename` must use the given file functions, and undo everything if it fails. Returns
 * false, without calling `rename`, if the rename doesn't concern the engine.
 */
export async function renameWithAppMove(
  index: Pick<IndexDatabase, 'getDb'>,
  { binding, root }: RegistryEntry,
  vault: string,
  { from, to }: { from: string; to: string },
  rename: (files: FileApi) => Promise<void>,
): Promise<boolean> {
  const oldRoot = toVaultRelativePath(vault, from)
  const newRoot = toVaultRelativePath(vault, to)
  const isSynced = syncPathClass(oldRoot) === 'content'
  if (isSynced !== (syncPathClass(newRoot) === 'content')) refuse('rename-crosses-sync-boundary')
  // A change of letter case alone doesn't travel.
  if (!isSynced || pathIdentityKey(oldRoot) === pathIdentityKey(newRoot)) return false

  const moves = await openAppMoveJournal(index, binding.bindingId)
  await runOwnedFileWork(vault, async (files) => {
    const isSameRoot = async () => sameSyncRoot(await inspectSyncRoot(vault), root)
    if (!(await isSameRoot())) refuse('rename-root-changed')
    if (await files.exists(to)) refuse('rename-target-exists')
    const move = await noteMove(moves, files, vault, { oldRoot, newRoot })
    try {
      await rename(files)
    } catch (error) {
      // The rename never happened. If its record stayed, it would block every later rename.
      if (move && existsSync(from) && !existsSync(to)) await moves.acknowledge([move.id])
      throw error
    }
    if (move) await moves.applied(move.id)
    if (!(await isSameRoot())) refuse('rename-root-changed')
  })
  return true
}

/**
 * Null when that is impossible, as in a folder that is too large for sync, or holds names that it refuses. A rename may
 * be what cures that. It is also impossible while the engine has not looked at a rename that the end of the program cut
 * short. The engine then recognizes the files by their content.
 */
async function noteMove(
  moves: AppMoveJournal,
  files: FileApi,
  vault: string,
  { oldRoot, newRoot }: Pick<AppMove, 'oldRoot' | 'newRoot'>,
): Promise<AppMove | null> {
  try {
    return await moves.prepare({
      id: randomUUID(),
      oldRoot,
      newRoot,
      files: await listFiles(files, vault, oldRoot),
    })
  } catch (error) {
    console.warn('[foundation] Renaming without a note for sync:', error)
    return null
  }
}

/** The folders above are listed, too: only that tells what sync leaves out. All others are passed over. */
async function listFiles(files: FileApi, vault: string, oldRoot: string): Promise<AppMove['files']> {
  async function readdir(path: string) {
    const folder = toVaultRelativePath(vault, path)
    return isAtOrBelow(folder, oldRoot) || isAtOrBelow(oldRoot, folder) ? files.readdir(path) : []
  }
  const entries = await new SyncTreeScanner(vault).list({ ...files, readdir })
  const concerned = entries.filter(({ path, info }) => !info.isDirectory && isAtOrBelow(path, oldRoot))
  const moved: AppMove['files'] = []
  let total = 0
  for (const { path, info } of concerned) {
    const { byteLength, sha256 } = await files.hashStableFile!(info.path)
    total += byteLength
    if (total > SYNC_TREE_LIMITS.maxTotalBytes) refuse('rename-size-limit')
    moved.push({ path, bytes: byteLength, sha256 })
  }
  for (const { info } of concerned) {
    const now = await files.stat(info.path)
    if (now.changeToken !== info.changeToken) refuse('rename-source-changed')
  }
  return moved
}
