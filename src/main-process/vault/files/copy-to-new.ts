import { constants, createReadStream, statSync } from 'node:fs'
import { copyFile, writeFile } from 'node:fs/promises'
import { countWrite } from '../../shell/save-pages.ts'

const PIECE = 1 << 20

const end = new AbortController()

/** Called when the program ends. What has been copied of a large file is deleted, and no other one begins. */
export const endCopies = (): void => end.abort()

async function* piecesOf(path: string): AsyncGenerator<Buffer> {
  for await (const piece of createReadStream(path, { highWaterMark: PIECE })) {
    countWrite()
    yield piece as Buffer
  }
}

/**
 * Copies a file to a path where there is none. A large one, such as a film on a slow card, is copied in pieces: whoever
 * waits for it sees that it goes on, and the program can end before the last one.
 */
export async function copyToNew(from: string, to: string): Promise<void> {
  countWrite()
  const { size, mode } = statSync(from)
  if (size <= PIECE) return copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
  try {
    // Some disks need no time for a copy, since both files share their content.
    await copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE)
  } catch {
    await writeFile(to, piecesOf(from), { flag: 'wx', mode, signal: end.signal })
  }
}
