import { normalizeSyncPath } from '#shared/paths/index.ts'
import type { FolderRename } from '#shared/sync/service/index.ts'

const remainderBelow = (path: string, root: string) =>
  path === root || path.startsWith(`${root}/`) ? path.slice(root.length) : null

/** The move of a whole folder that this move of a file belongs to, if its metadata tells so consistently. */
export function deriveFolderRename(
  told: FolderRename | undefined,
  oldPath: string,
  newPath: string,
): FolderRename | undefined {
  if (!told?.groupId) return undefined
  try {
    const oldRoot = normalizeSyncPath(told.oldRoot)
    const newRoot = normalizeSyncPath(told.newRoot)
    const remainder = remainderBelow(oldPath, oldRoot)
    if (oldRoot === newRoot || remainder === null || remainder !== remainderBelow(newPath, newRoot)) return undefined
    return { groupId: told.groupId, oldRoot, newRoot }
  } catch {
    return undefined
  }
}
