import { normalizeSyncPath } from '#shared/paths/index.ts'

export function isSyncPath(path: unknown): path is string {
  try {
    return normalizeSyncPath(path as string) === path
  } catch {
    return false
  }
}

export const isWithin = (path: string, root: string): boolean => path === root || path.startsWith(`${root}/`)

interface MovedPath {
  oldPath: string
  newPath: string
}

/** Whether a path moved just as the file or folder did that it belongs to. */
export const movedWithRoot = ({ oldPath, newPath }: MovedPath, oldRoot: string, newRoot: string): boolean =>
  isWithin(oldPath, oldRoot) &&
  isWithin(newPath, newRoot) &&
  oldPath.slice(oldRoot.length) === newPath.slice(newRoot.length)
