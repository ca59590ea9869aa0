import { normalizeSyncPath } from '#shared/paths/index.ts'
import type { FolderRename } from '#shared/sync/service/index.ts'
import { movedWithRoot } from '../moved-path.ts'

/** The move of a whole folder that this move of a file belongs to, if its metadata says so consistently. */
export function deriveFolderRename(
  told: FolderRename | undefined,
  oldPath: string,
  newPath: string,
): FolderRename | undefined {
  if (!told?.groupId) return undefined
  try {
    const oldRoot = normalizeSyncPath(told.oldRoot)
    const newRoot = normalizeSyncPath(told.newRoot)
    if (oldRoot === newRoot || !movedWithRoot({ oldPath, newPath }, oldRoot, newRoot)) return undefined
    return { groupId: told.groupId, oldRoot, newRoot }
  } catch {
    return undefined
  }
}
