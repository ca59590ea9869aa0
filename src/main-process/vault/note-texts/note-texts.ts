import { lstatSync } from 'node:fs'
import {
  editNoteText,
  NOTE_LOCKED,
  NOT_UTF8,
  vaultGone,
  type NoteEdit,
  type NoteText,
  type NoteWriteAnswer,
} from '#shared/notes/index.ts'
import { LOCKED_FILE_MESSAGE } from '#shared/paths/index.ts'
import { errorWithCode } from '#shared/result.ts'
import { createLocalFileSystem, isVaultThere, isWriteProtected, withLockedFileAccess } from '../files/index.ts'
import { isPathInside } from '../is-path-inside.ts'
import type { ProtectionSessions } from '../protection/index.ts'
import { decodeNote } from './decode-note.ts'
import { countOwnWrite, fileState, fileVersion, isOwnVersion, sizeIn } from './file-versions.ts'
import { findMovedFile } from './find-moved-file.ts'
import { copyOtherText, latestCopyOf } from './other-program-copies.ts'

/** What start-up lends to all who read and write notes. Without it there are only the files. */
export interface NoteTextServices {
  getVaultPath(): string | null
  protection: Pick<ProtectionSessions, 'hooksOver'>
  /** Has every editor put on the disk what it holds of the note; fails when one can't. */
  saveEditors(path: string): Promise<void>
  /** The note was there before, and now holds another text. */
  noteChanged(path: string, version: string, size: number): void
  /** Another program has moved the note, of which nobody here knows yet. */
  noteMoved(path: string, newPath: string): void
}

let services: NoteTextServices | null = null
export const connectNoteTexts = (given: NoteTextServices): void => void (services = given)

const files = createLocalFileSystem()

const MOST_ATTEMPTS = 50

// From here on, what ends in "Held" needs the lock on the note's path.

async function readBytesHeld(path: string): Promise<Uint8Array> {
  const read = await services?.protection.hooksOver(files).readProtectedBytes(path)
  if (!read?.handled) return files.readFileBytes(path)
  if (!read.bytes) throw errorWithCode(NOTE_LOCKED, LOCKED_FILE_MESSAGE)
  return read.bytes
}

async function readHeld(path: string): Promise<NoteText | null> {
  // Looked at before the text: if another program writes just now, the version is outdated and not the text.
  const version = fileVersion(path)
  if (version === null) return null
  const text = decodeNote(await readBytesHeld(path))
  return {
    ...text,
    version,
    isOwn: isOwnVersion(version),
    ...(isWriteProtected(path) && { isWriteProtected: true }),
  }
}

/**
 * Other programs take no locks: a file that one of them creates just before the write stays, and the write throws EEXIST.
 * A link that leads nowhere gets its file where it leads, as in any editor.
 */
async function writeNewFile(path: string, bytes: Uint8Array): Promise<void> {
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()
  await (isLink ? files.writeFileBytes : files.writeFileBytesNoReplace)(path, bytes)
}

const newFiles: typeof files = {
  ...files,
  writeFileBytes: writeNewFile,
  writeFile: (path, text) => writeNewFile(path, new TextEncoder().encode(text)),
}

/** Throws when the file no longer has the expected version at the moment in which the new text is put in its place. */
async function writeHeld(path: string, text: string, expected?: string | null): Promise<string> {
  const isNew = expected === null
  let preparedState: string | null = null
  const check = (prepared?: string) => {
    if (expected && fileVersion(path) !== expected) throw new Error('Another program has changed or moved the note.')
    preparedState = prepared ? fileState(prepared) : null
  }
  const writable = isNew
    ? newFiles
    : { ...files, writeFileBytes: (to: string, bytes: Uint8Array) => files.writeFileBytes(to, bytes, check) }
  const sealed = await services?.protection.hooksOver(writable).writeProtectedFile(path, text)
  if (!sealed?.handled) await writable.writeFile(path, text, check)
  else if (!sealed.ok) throw new Error('This file is locked and cannot be written.')
  // Another program may already have moved the new file.
  const state = fileState(path) ?? preparedState
  if (!state) throw new Error('The note is gone.')
  const size = Buffer.byteLength(text)
  // If a program adds to the note, it may have done so again: the next look has to find that line.
  const isAddedTo = !sealed?.handled && sizeIn(state) !== size
  const version = isAddedTo ? `${state}:outdated` : countOwnWrite(state)
  if (!isNew) services?.noteChanged(path, version, size)
  return version
}

/** Null if the write failed because another program has changed or moved the note, or a folder above it. */
async function unlessChanged(path: string, expected: string, write: () => Promise<string>): Promise<string | null> {
  try {
    return await write()
  } catch (error) {
    if (fileVersion(path) === expected) throw error
    return null
  }
}

/**
 * What the file holds instead of the expected text. If another program has moved the file, this tells the editors, which
 * then write at the new place instead of making a second note at the old one.
 */
async function readInsteadHeld(path: string, expected: string | null): Promise<NoteText | null> {
  const current = await readHeld(path)
  if (current) return current
  const vault = services?.getVaultPath()
  if (!vault) return null
  if (!isVaultThere(vault)) throw vaultGone()
  if (!expected || !isPathInside(path, vault)) return null
  const newPath = await findMovedFile(vault, path, (candidate) => fileVersion(candidate) === expected)
  // Some programs move the old file aside just before they put a new one in its place.
  if (newPath && fileVersion(path) === null) services?.noteMoved(path, newPath)
  return null
}

/** The note as it stands on the disk; null when there is none, or none but the known version. Fails for one that is locked. */
export const readNoteText = (path: string, known?: string): Promise<NoteText | null> =>
  withLockedFileAccess([path], () => (known && fileVersion(path) === known ? null : readHeld(path)), {
    exclusive: false,
  })

export interface NoteWrite {
  /** The version that the writer has read; null when there must be no file. */
  expected: string | null
  /** What stands there goes into a copy beside the note. */
  keepsOther?: boolean
  /** Runs right before the write, which may have waited for others; throws when it is no longer wanted. */
  check?(): void
}

/** Writes the text, unless the file has changed since the writer read it: then it gets what stands there now. */
export function writeNoteText(
  path: string,
  text: string,
  { expected, keepsOther, check }: NoteWrite,
): Promise<NoteWriteAnswer> {
  const lockedCopy = keepsOther ? latestCopyOf(path) : undefined
  return withLockedFileAccess(lockedCopy ? [path, lockedCopy] : [path], async () => {
    check?.()
    if (fileVersion(path) !== expected) return { current: await readInsteadHeld(path, expected) }
    if (expected === null) return createHeld(path, text)
    let keptAs: string | undefined
    const version = await unlessChanged(path, expected, async () => {
      if (keepsOther) keptAs = await copyOtherText({ path, lockedCopy, read: readBytesHeld })
      return writeHeld(path, text, expected)
    })
    return {
      ...(version ? { version } : { current: await readInsteadHeld(path, expected) }),
      ...(keptAs && { keptAs }),
    }
  })
}

async function createHeld(path: string, text: string): Promise<NoteWriteAnswer> {
  try {
    return { version: await writeHeld(path, text, null) }
  } catch (error) {
    // Also thrown when a file stands where a folder should be created.
    const isTaken = (error as NodeJS.ErrnoException).code === 'EEXIST' && lstatSync(path, { throwIfNoEntry: false })
    if (!isTaken) throw error
    return { current: await readHeld(path) }
  }
}

/** For a file that nobody is editing. Whatever it held is gone, unless that was text of another encoding. */
export function replaceNoteText(path: string, text: string): Promise<string> {
  return withLockedFileAccess([path], async () => {
    const current = await readHeld(path)
    if (current && !current.isUtf8) throw new Error(NOT_UTF8)
    return writeHeld(path, text, current ? undefined : null)
  })
}

/** For who replaces, moves or deletes the whole file. Fails when an editor can't save what it holds. */
export const saveNoteEditors = async (path: string): Promise<void> => services?.saveEditors(path)

/**
 * The one way in which the main process changes a note that is there. What editors hold is saved before, the edit gets
 * the text then on the disk, and the editors take in what became of it. Answers the new text, null when the edit left
 * the note alone; fails when something could not be saved.
 */
export async function rewriteNote(path: string, edit: NoteEdit): Promise<string | null> {
  await services?.saveEditors(path)
  return withLockedFileAccess([path], async () => {
    for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
      const current = await readHeld(path)
      const { text, written } = editNoteText(current, edit)
      if (written === null) return text
      const { version } = current!
      if (await unlessChanged(path, version, () => writeHeld(path, written, version))) return text
    }
    throw new Error('The note kept changing.')
  })
}
