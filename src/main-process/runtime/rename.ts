import { dirname } from 'node:path'
import { forwardSlashPath, HIDDEN_NAME, pathBaseName } from '#shared/paths/index.ts'
import { errorWithCode } from '#shared/result.ts'
import { withRenameIntent } from '../blob-sync/index.ts'
import { moveInnerDisks, type FileApi } from '../vault/files/index.ts'
import { DEFAULT_EXCLUDED_FOLDERS, excludedFolderNames, isHiddenName } from '../vault/ignored-paths.ts'
import { moveKnownFolders } from '../vault/note-texts/index.ts'
import type { Context } from './context.ts'
import { followMoveOnMaps } from './moved-on-maps.ts'
import { moveNamedPaths, type NamedPathsContext } from './named-paths.ts'
import { beginRename } from './unfinished-renames.ts'

/** Once a path has settled, the watcher reports it within this time. */
const REPORTED_WITHIN = 1000

/** The watcher is to pass over the old path until it has reported that the file is missing there. */
export function watchOldPathAgain(
  { pendingRenames, getSetting }: Pick<Context, 'pendingRenames' | 'getSetting'>,
  path: string,
): void {
  const wait = getSetting('advanced.fileWatcherDelay', 300) + REPORTED_WITHIN
  setTimeout(() => pendingRenames.delete(path), wait).unref()
}

/** Gives a moved file or folder its new path wherever else than in the index it is named. Never rejects. */
export async function followMove(context: NamedPathsContext, from: string, to: string): Promise<void> {
  await moveNamedPaths(context, from, to)
  followMoveOnMaps(context, from, to)
}

const targetExists = () => errorWithCode('EEXIST', 'Rename target already exists.')

type Given = Pick<Context, 'pendingRenames' | 'protection' | 'renameConnected' | 'getDb'> & NamedPathsContext

/**
 * Renames a file or folder, its rows in the index and whatever else names it by its path. The watcher reports the old
 * path a little later, which must not be taken for a deletion.
 */
export async function renameInVault(
  context: Given,
  files: FileApi,
  oldPath: string,
  newPath: string,
): Promise<{ oldPath: string; newPath: string }> {
  const { pendingRenames, index, protection, renameConnected, getDb, getVaultPath, getSetting } = context
  const from = forwardSlashPath(oldPath)
  const to = forwardSlashPath(newPath)
  const name = pathBaseName(to)
  const excluded = excludedFolderNames(getSetting('files.excludedFolders', DEFAULT_EXCLUDED_FOLDERS))
  if (name !== pathBaseName(from) && isHiddenName(name, excluded)) throw new Error(HIDDEN_NAME)
  pendingRenames.add(from)
  try {
    const exists = await files.exists(to)
    if (exists && !(await files.isSameFile?.(from, to))) throw targetExists()
    const moveFiles = async (moving: FileApi) => {
      // If only the letter case changes, the target exists: it is the source.
      if (exists) return moving.rename(from, to)
      await moving.mkdir(dirname(to))
      await (moving.renameNoReplace ?? moving.rename)(from, to).catch((error: NodeJS.ErrnoException) => {
        throw error.code === 'EEXIST' ? targetExists() : error
      })
    }
    const move = async (moving: FileApi) => {
      const isFolder = async () => (await moving.stat(from)).isDirectory
      await withRenameIntent(getDb(), { vault: getVaultPath(), from, to, isFolder }, () => moveFiles(moving))
      try {
        await index.moveNotePaths(from, to)
      } catch (error) {
        await moving.rename(to, from)
        throw error
      }
      await followMove(context, from, to)
    }
    const endRename = await beginRename(index, from, to)
    try {
      if (!(await renameConnected(from, to, move))) await move(files)
    } finally {
      await endRename()
    }
    moveKnownFolders(from, to)
    moveInnerDisks(from, to)
    protection.moveProtectedKeys(from, to)
    return { oldPath: from, newPath: to }
  } finally {
    watchOldPathAgain(context, from)
  }
}
