import { closeSync, constants, openSync, readSync } from 'node:fs'
import {
  encodeLockFile,
  hasProtectedLockMagic,
  LOCK_HEADER_OFFSET,
  LOCK_LENGTH_OFFSET,
  LOCK_MAX_HEADER_BYTES,
  readLockFile,
} from '#shared/files/lock-file.ts'
import { keepTurnShort } from './short-turns.ts'

export { encodeLockFile, hasProtectedLockMagic, readLockFile }

/** Of a file that needs its folder's keys. */
const USUAL_HEADER_BYTES = 256

/** Whether only the keys of a protected folder open the file. Other files don't, or hold their keys themselves. */
export async function needsFolderKeys(path: string): Promise<boolean> {
  await keepTurnShort()
  const file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  try {
    const start = new Uint8Array(USUAL_HEADER_BYTES)
    readSync(file, start, 0, start.length, 0)
    if (!hasProtectedLockMagic(start)) return false
    const length = new DataView(start.buffer).getUint32(LOCK_LENGTH_OFFSET, true)
    if (LOCK_HEADER_OFFSET + length <= start.length) return readLockFile(start).header.kind === 'entry'
    const header = new Uint8Array(LOCK_HEADER_OFFSET + Math.min(length, LOCK_MAX_HEADER_BYTES))
    readSync(file, header, 0, header.length, 0)
    return readLockFile(header).header.kind === 'entry'
  } finally {
    closeSync(file)
  }
}
