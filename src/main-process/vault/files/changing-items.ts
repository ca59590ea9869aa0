import { foldPathText, isAtOrBelow } from '#shared/paths/index.ts'
import { realPaths } from './disk.ts'

/** The notes and folders whose files are being encrypted or decrypted one by one, each with the target of its links. */
const changing = new Set<string[]>()

export async function whileChanging<Result>(item: string, work: () => Promise<Result>): Promise<Result> {
  const paths = await realPaths([item]).catch(() => [[item]])
  const folded = paths.flat().map(foldPathText)
  changing.add(folded)
  try {
    return await work()
  } finally {
    changing.delete(folded)
  }
}

/**
 * Whether the file belongs to such an item. If sync moved the file away now, its other form would stay behind. The caller
 * must have locked the path: an item that begins to change later finds the file where it is by then.
 */
export function isBeingChanged(path: string): boolean {
  const folded = foldPathText(path)
  return [...changing].some((items) => items.some((item) => isAtOrBelow(folded, item)))
}
