import { randomUUID } from 'node:crypto'
import {
  appendFileSync,
  closeSync,
  fstatSync,
  ftruncateSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { renameNoReplace } from '#desktop/system/native.ts'
import { errorCode } from '#shared/result.ts'
import { findWriters, isKeptOpen, readLateAdditions } from './appending-programs.ts'
import { SAVE_SUFFIX } from './interrupted-saves.ts'
import { flushToDisk } from './place-file.ts'

const ATTEMPTS = 50
const NEW_LINE = 0x0a

/** Puts later lines behind a text, the first of them in a line of its own. */
export function appendText(first: Uint8Array, later: Uint8Array): Uint8Array {
  const isLineOpen = first.length > 0 && later.length > 0 && first.at(-1) !== NEW_LINE && later[0] !== NEW_LINE
  return Buffer.concat([first, isLineOpen ? Buffer.of(NEW_LINE) : Buffer.of(), later])
}

async function prepare(path: string, bytes: Uint8Array, mode: number): Promise<void> {
  const file = await open(path, 'w', mode)
  try {
    await file.writeFile(bytes)
    await flushToDisk(file.fd)
  } finally {
    await file.close()
  }
}

function openExisting(path: string): number | null {
  try {
    return openSync(path, 'r')
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

/** For a program that keeps the file open and adds to its end: it would go on in the file that was replaced. */
function writeOver(path: string, change: (content: Buffer) => Uint8Array): void {
  const descriptor = openSync(path, 'r+')
  try {
    const before = readFileSync(descriptor)
    const after = change(before)
    for (let at = 0; at < after.length;) at += writeSync(descriptor, after, at, after.length - at, at)
    if (after.length < before.length) ftruncateSync(descriptor, after.length)
  } finally {
    closeSync(descriptor)
  }
}

/** Returns false if another program has replaced or rewritten the file meanwhile. */
async function replaceStart(
  path: string,
  temporary: string,
  descriptor: number,
  change: (content: Buffer) => Uint8Array,
): Promise<boolean> {
  if ((await isKeptOpen(path, temporary)) && (await findWriters(path, temporary).catch(() => null)) === 'adding') {
    writeOver(path, change)
    return true
  }
  const content = readFileSync(descriptor)
  await prepare(temporary, change(content), fstatSync(descriptor).mode & 0o777)
  // From here to the renaming, nothing waits.
  const now = readFileSync(`/proc/self/fd/${descriptor}`)
  const isSameFile = fstatSync(descriptor).ino === statSync(path, { throwIfNoEntry: false })?.ino
  const hasOnlyGrown = content.length > 0 ? now.subarray(0, content.length).equals(content) : now.length === 0
  if (!isSameFile || !hasOnlyGrown) return false
  appendFileSync(temporary, now.subarray(content.length))
  renameSync(temporary, path)
  const added = await readLateAdditions(descriptor, now.length, path)
  if (added.length > 0) appendFileSync(path, added)
  return true
}

/**
 * Puts a text in front of what a file holds, or creates the file. Another program may be adding lines to it all the time:
 * each of them stays, behind the text. The text can replace as many bytes at the start as are given.
 */
export async function placeInFront(path: string, text: Uint8Array, replaced = 0): Promise<void> {
  const temporary = join(dirname(path), `.${randomUUID()}${SAVE_SUFFIX}`)
  await prepare(temporary, text, 0o666)
  const change = (content: Buffer) =>
    replaced > 0 ? Buffer.concat([text, content.subarray(replaced)]) : appendText(text, content)
  try {
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const descriptor = openExisting(path)
      if (descriptor === null) {
        await prepare(temporary, text, 0o666)
        try {
          return renameNoReplace(temporary, path)
        } catch (error) {
          if (errorCode(error) !== 'EEXIST') throw error
          continue
        }
      }
      try {
        if (await replaceStart(path, temporary, descriptor, change)) return
      } finally {
        closeSync(descriptor)
      }
    }
    throw new Error(`Another program keeps changing the file: ${path}`)
  } finally {
    rmSync(temporary, { force: true })
  }
}
