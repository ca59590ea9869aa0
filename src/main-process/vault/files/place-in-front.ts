import {
  appendFileSync,
  closeSync,
  existsSync,
  ftruncateSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { renameNoReplace } from '#desktop/system/native.ts'
import { errorCode, errorWithCode } from '#shared/result.ts'
import { findWriters, isKeptOpen } from './appending-programs.ts'
import { nameSave } from './interrupted-saves.ts'
import { flushToDisk, replaceFile } from './place-file.ts'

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

/** Fails with this code or ENOENT if another program has replaced, rewritten or deleted the file meanwhile. */
const CHANGED = 'file-changed'

async function replaceStart(path: string, temporary: string, change: (content: Buffer) => Uint8Array): Promise<void> {
  if ((await isKeptOpen(path, temporary)) && (await findWriters(path, temporary).catch(() => null)) === 'adding')
    return writeOver(path, change)
  const content = readFileSync(path)
  await prepare(temporary, change(content), statSync(path).mode & 0o777)
  // From here to the renaming, nothing waits.
  const now = readFileSync(path)
  const hasOnlyGrown = content.length > 0 ? now.subarray(0, content.length).equals(content) : now.length === 0
  if (!hasOnlyGrown) throw errorWithCode(CHANGED, 'The file was rewritten')
  appendFileSync(temporary, now.subarray(content.length))
  await replaceFile(temporary, path, () => {
    if (statSync(path).size !== now.length) throw errorWithCode(CHANGED, 'The file has grown')
  })
}

/**
 * Puts a text in front of what a file holds, or creates the file. Another program may be adding lines to it all the time:
 * each of them stays, behind the text. The text can replace as many bytes at the start as are given.
 */
export async function placeInFront(path: string, text: Uint8Array, replaced = 0): Promise<void> {
  const temporary = nameSave(path)
  await prepare(temporary, text, 0o666)
  const change = (content: Buffer) =>
    replaced > 0 ? Buffer.concat([text, content.subarray(replaced)]) : appendText(text, content)
  try {
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const isThere = existsSync(path)
      if (!isThere) await prepare(temporary, text, 0o666)
      try {
        return isThere ? await replaceStart(path, temporary, change) : renameNoReplace(temporary, path)
      } catch (error) {
        if (![CHANGED, isThere ? 'ENOENT' : 'EEXIST'].includes(errorCode(error) ?? '')) throw error
      }
    }
    throw new Error(`Another program keeps changing the file: ${path}`)
  } finally {
    rmSync(temporary, { force: true })
  }
}
