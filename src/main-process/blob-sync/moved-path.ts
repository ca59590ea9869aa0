import { isAtOrBelow, normalizeSyncPath } from '#shared/paths/index.ts'

export function isSyncPath(path: unknown): path is string {
  try {
    return normalizeSyncPath(path as string) === path
  } catch {
    return false
  }
}

interface MovedPath {
  oldPath: string
  newPath: string
}

/** Whether a path moved just as the file or folder did that it belongs to. */
export const movedWithRoot = ({ oldPath, newPath }: MovedPath, oldRoot: string, newRoot: string): boolean =>
  isAtOrBelow(oldPath, oldRoot) &&
  isAtOrBelow(newPath, newRoot) &&
  oldPath.slice(oldRoot.length) === newPath.slice(newRoot.length)
