import { setTimeout as delay } from 'node:timers/promises'
import { isMarkdownNotePath } from '#shared/paths/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { createLocalFileSystem, appendText, withLockedFileAccess } from '../files/index.ts'
import { ProtectionFailure, readToSeal } from './failure.ts'
import { decodeLockFile, type LockFileHeader, sealProtectedLock } from './format.ts'
import type { ChangingFiles, PathMove } from './types.ts'

// A program that adds lines to a note by ">>" doesn't know that the note was encrypted and its plain file deleted. It
// creates this file anew, with the later lines only. They belong behind the encrypted text.

/** How often a file may change under our hands before we give up on it. */
export const COPY_ATTEMPTS = 20
export const BETWEEN_ATTEMPTS_MS = 20

const unlocked = createLocalFileSystem()

export const startsWith = (text: Uint8Array, start: Uint8Array) =>
  Buffer.from(text.buffer, text.byteOffset, text.byteLength).subarray(0, start.length).equals(start)

const firstLine = (text: Uint8Array) =>
  Buffer.from(text.subarray(0, 1000)).toString().trimStart().split('\n', 1)[0]!.trimEnd()

/** The file may have been sealed with another key. */
function openLock(key: Uint8Array, bytes: Uint8Array) {
  const { header, body } = decodeLockFile(bytes)
  try {
    return { header, before: syncCrypto.openEnvelope(key, body) }
  } catch {
    return { header, before: null }
  }
}

/** Another version of a note, or a new note from the same template, begins like the note: it stays a note of its own. */
export function isLaterLines(path: string, text: Uint8Array, open: Uint8Array): boolean {
  const isText = isMarkdownNotePath(path) || /\.(txt|log|csv|tsv)$/i.test(path)
  return isText && !text.includes(0) && !open.includes(0) && firstLine(text) !== firstLine(open)
}

/** Deletes the plain file of a sealed text, but for lines that were added since. Returns false if the text was changed. */
export async function deleteText(
  files: ChangingFiles,
  key: Uint8Array,
  move: PathMove,
  text: Uint8Array,
): Promise<boolean> {
  for (let attempt = 0; attempt < COPY_ATTEMPTS; attempt++) {
    if (await files.deleteOriginal(move, text, key)) return true
    await delay(BETWEEN_ATTEMPTS_MS)
  }
  return false
}

/**
 * Adds to a sealed text what lies open under its name, and deletes the open file. Returns false, and changes nothing, if
 * that is another text. Lines that come meanwhile are in the open file afterwards.
 */
export async function sealLaterLines(files: ChangingFiles, key: Uint8Array, move: PathMove): Promise<boolean> {
  const { from, to } = move
  const { changeToken } = await files.stat(from)
  const open = await readToSeal(files, from)
  const seal = (header: LockFileHeader, text: Uint8Array) =>
    unlocked.writeFileBytes(to, sealProtectedLock(key, header, text))

  // One step for each change, so that no save of the sealed note is replaced.
  const sealed = await withLockedFileAccess([to], async () => {
    const { header, before } = openLock(key, await unlocked.readFileBytes(to))
    if (!before) return null
    const isAdded = header.added === changeToken && startsWith(before.subarray(-open.length), open)
    if (isAdded) return { header, before, after: before }
    const isWhole = startsWith(open, before)
    if (!isWhole && !isLaterLines(from, before, open)) return null
    const after = isWhole ? open : appendText(before, open)
    if (after.length > before.length)
      await seal({ ...header, modified: new Date().toISOString(), added: changeToken }, after)
    return { header, before, after }
  })
  if (!sealed) return false
  if (await deleteText(files, key, move, open)) return true
  // The open file keeps its lines, so they must not be here, too.
  await withLockedFileAccess([to], async () => {
    const { before: text } = openLock(key, await unlocked.readFileBytes(to))
    if (text && Buffer.from(text).equals(sealed.after)) await seal(sealed.header, sealed.before)
  })
  throw new ProtectionFailure(keepsChanging(from))
}

export const keepsChanging = (path: string) =>
  `${path.slice(path.lastIndexOf('/') + 1)} keeps changing. Close it elsewhere and try again.`
