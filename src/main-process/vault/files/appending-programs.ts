import { readdirSync, readFileSync, readlinkSync, realpathSync } from 'node:fs'
import { isOpenForWriting } from '#desktop/system/native.ts'
import { keepTurnShort } from './short-turns.ts'

const O_ACCMODE = 0o3
const O_APPEND = 0o2000

/** How a process has opened the file if it can write to it. */
function writingFlags(process: string, descriptor: string, path: string): number[] {
  try {
    if (readlinkSync(`${process}/fd/${descriptor}`) !== path) return []
    const [, flags] = /^flags:\s*(\d+)/m.exec(readFileSync(`${process}/fdinfo/${descriptor}`, 'utf8'))!
    const opened = Number.parseInt(flags!, 8)
    return (opened & O_ACCMODE) === 0 ? [] : [opened]
  } catch {
    // Closed meanwhile.
    return []
  }
}

function openDescriptors(process: string): string[] {
  try {
    return readdirSync(`${process}/fd`)
  } catch {
    // It has ended, or is another user's.
    return []
  }
}

/**
 * Whether programs hold the file open, such as a command whose output goes to a note, and add to its end, wherever that
 * is. Others write on at the place that they have reached, whatever stands there by then.
 */
export async function isHeldForAppending(path: string): Promise<boolean> {
  if (!isOpenForWriting(path)) return false
  const real = realpathSync(path)
  const found: number[] = []
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue
    await keepTurnShort()
    const process = `/proc/${name}`
    for (const descriptor of openDescriptors(process)) found.push(...writingFlags(process, descriptor, real))
  }
  return found.length > 0 && found.every((flags) => (flags & O_APPEND) !== 0)
}
