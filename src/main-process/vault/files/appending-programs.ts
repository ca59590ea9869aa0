import { readdirSync, readFileSync, readlinkSync, realpathSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { isOpenForWriting } from '#desktop/system/native.ts'
import { readOpened } from './read-opened.ts'
import { keepTurnShort } from './short-turns.ts'

const O_ACCMODE = 0o3
const O_APPEND = 0o2000

/** Returns the flags with which the process has opened the file, if it opened it for writing. */
function writingFlags(process: string, descriptor: string, path: string): number[] {
  try {
    if (readlinkSync(`${process}/fd/${descriptor}`) !== path) return []
    const [, flags] = /^flags:\s*(\d+)/m.exec(readFileSync(`${process}/fdinfo/${descriptor}`, 'utf8'))!
    const opened = Number.parseInt(flags!, 8)
    return (opened & O_ACCMODE) === 0 ? [] : [opened]
  } catch {
    // The process has closed the file meanwhile.
    return []
  }
}

function openDescriptors(process: string): string[] {
  try {
    return readdirSync(`${process}/fd`)
  } catch {
    // The process has ended, or belongs to another user.
    return []
  }
}

/**
 * What programs that hold the file open do with it. They add to its end, such as a command whose output goes to a note
 * by ">>", or go on writing where they were, even if the text there has changed meanwhile. Null if there are none.
 * The second path is that of a file on the same disk which nobody has open.
 */
export async function findWriters(path: string, unopenedPath: string): Promise<'adding' | 'writing' | null> {
  if (!isOpenForWriting(path)) return null
  const real = realpathSync(path)
  const found: number[] = []
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue
    await keepTurnShort()
    const process = `/proc/${name}`
    for (const descriptor of openDescriptors(process)) found.push(...writingFlags(process, descriptor, real))
  }
  if (found.length > 0) return found.every((flags) => (flags & O_APPEND) !== 0) ? 'adding' : 'writing'
  // The system hides what programs of other users do, such as a command that was started with "sudo": they may write
  // anywhere. But some network disks report every file as open. There, no program is assumed.
  return isOpenForWriting(path) && !isOpenForWriting(unopenedPath) ? 'writing' : null
}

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

/** Whether a program has the file open for writing. The second path is that of a file which nobody has open. */
export function isHeldOpen(path: string, unopenedPath: string): boolean {
  try {
    return isOpenForWriting(path) && !isOpenForWriting(unopenedPath)
  } catch {
    return false
  }
}
