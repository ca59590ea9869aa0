import { fittingStem, splitFileName } from '#shared/paths/index.ts'

const COPY_ID = / \(kept copy ([0-9a-f]{32})\)/

/**
 * Returns the path of the second version when the user keeps both. A long name is shortened so that the disk accepts
 * it.
 */
export function keptCopyPath(path: string, copyId: string): string {
  const slash = path.lastIndexOf('/')
  const [stem, ending] = splitFileName(path.slice(slash + 1))
  const end = ` (kept copy ${copyId.replaceAll('-', '')})${ending}`
  return path.slice(0, slash + 1) + fittingStem(stem, end) + end
}

export const isKeptCopy = (path: string): boolean => COPY_ID.test(path)

export function isKeptCopyOf(copy: string, path: string): boolean {
  const id = COPY_ID.exec(copy)?.[1]
  return id !== undefined && keptCopyPath(path, id) === copy
}
