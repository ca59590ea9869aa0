import { setTimeout as delay } from 'node:timers/promises'
import { isOpenForWriting } from '#desktop/system/native.ts'
import { readOpened } from './read-opened.ts'

const BETWEEN_LOOKS_MS = 5
const MOST_LOOKS = 200

/**
 * Returns what was added to a file after it had the given length. The file was just replaced by a new one, and a program
 * that had opened it right before may write its line only now, where nobody would find it.
 */
export async function readLateAdditions(replaced: number, length: number, newPath: string): Promise<Buffer> {
  const replacedPath = `/proc/self/fd/${replaced}`
  // No program can open the replaced file any more, so it is final once no program has it open. A disk that also reports
  // the new file as open does so for every file.
  for (let look = 0; look < MOST_LOOKS && isHeldOpen(replacedPath, newPath); look++) await delay(BETWEEN_LOOKS_MS)
  return readOpened(replaced, length)
}

/**
 * Whether a program has the file open for writing. Some network disks report every file as open: the second path is that of
 * a file on the same disk which nobody has open.
 */
export function isHeldOpen(path: string, unopenedPath: string): boolean {
  try {
    return isOpenForWriting(path) && !isOpenForWriting(unopenedPath)
  } catch {
    return false
  }
}
