import { existsSync, lstatSync, readdirSync, statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import {
  editNoteText,
  NOTE_LOCKED,
  NOT_UTF8,
  vaultGone,
  type NoteEdit,
  type NoteText,
  type NoteWriteAnswer,
} from '#shared/notes/index.ts'
import { LOCKED_FILE_MESSAGE, noteFileSuffix, safeFileName, takeFreeName, unlessTaken } from '#shared/paths/index.ts'
import { errorCode, errorWithCode } from '#shared/result.ts'
import { createLocalFileSystem, isWriteProtected, withLockedFileAccess } from '../files/index.ts'
import { isPathInside } from '../is-path-inside.ts'
import type { ProtectionSessions } from '../protection/index.ts'
import { decodeNote } from './decode-note.ts'
import { findMovedFile } from './find-moved-file.ts'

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

const MOST_STATES = 10_000
/** The newest states of files that we wrote, numbered: clocks are too slow to tell two quick writes apart. */
const ownStates = new Map<string, number>()
let writes = 0

/** Null if there is no file. */
function stateOf(path: string): string | null {
  const status = statSync(path, { bigint: true, throwIfNoEntry: false })
  return status && !status.isDirectory() ? [status.dev, status.ino, status.size, status.mtimeNs].join(':') : null
}

function rememberOwn(state: string): void {
  ownStates.set(state, ++writes)
  if (ownStates.size > MOST_STATES) ownStates.delete(ownStates.keys().next().value!)
}

/** Counts a file that was moved into place as written by us: editors merge its text with what is typed. */
export function adoptNoteFile(path: string): void {
  const state = stateOf(path)
  if (state && !ownStates.has(state)) rememberOwn(state)
}

function versionOf(path: string): string | null {
  const state = stateOf(path)
  return state && `${state}:${ownStates.get(state) ?? 'other'}`
}

// From here on, what ends in "Held" needs the lock on the note's path.

async function readBytesHeld(path: string): Promise<Uint8Array> {
  const read = await services?.protection.hooksOver(files).readProtectedBytes(path)
  if (!read?.handled) return files.readFileBytes(path)
  if (!read.bytes) throw errorWithCode(NOTE_LOCKED, LOCKED_FILE_MESSAGE)
  return read.bytes
}

async function readHeld(path: string): Promise<NoteText | null> {
  // Looked at before the text: if another program writes just now, the version is outdated and not the text.
  const version = versionOf(path)
  if (version === null) return null
  const text = decodeNote(await readBytesHeld(path))
  return {
    ...text,
    version,
    isOwn: !version.endsWith('other'),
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

const CHANGED = 'note_changed'
const MOST_ATTEMPTS = 50

/** Where a version is expected, it fails if another program writes while the new text is on its way to the disk. */
async function writeHeld(path: string, text: string, expected?: string | null): Promise<string> {
  const isNew = expected === null
  const writable = isNew ? newFiles : files
  const check = () => {
    if (expected && versionOf(path) !== expected) throw errorWithCode(CHANGED, 'The note was changed meanwhile.')
  }
  const sealed = await services?.protection.hooksOver(writable).writeProtectedFile(path, text)
  if (!sealed?.handled) await writable.writeFile(path, text, check)
  else if (!sealed.ok) throw new Error('This file is locked and cannot be written.')
  const state = stateOf(path)!
  const size = Buffer.byteLength(text)
  // A program that adds to the note may have done so again: the next look is to find that, not take it for ours.
  const isAddedTo = !sealed?.handled && statSync(path).size !== size
  if (!isAddedTo) rememberOwn(state)
  const version = `${state}:${isAddedTo ? 'outdated' : ownStates.get(state)}`
  if (!isNew) services?.noteChanged(path, version, size)
  return version
}

const LONGEST_TITLE = 200

/** The latest copy of each note, and the state in which it was left. */
const latestCopies = new Map<string, { copy: string; state: string | null }>()

const linesOf = (text: string) => text.split(/\r?\n/).filter((line) => line.trim())

/** Whether all lines of the old text are in the new one, in their order; some may have become longer. */
function holdsLinesOf(newText: string, oldText: string): boolean {
  const wanted = linesOf(oldText)
  let found = 0
  for (const line of linesOf(newText)) if (found < wanted.length && line.startsWith(wanted[found]!)) found++
  return found === wanted.length
}

/** A program that writes every second would leave hundreds of copies. */
async function renewCopyHeld(path: string, bytes: Uint8Array, heldCopy?: string): Promise<boolean> {
  const latest = latestCopies.get(path)
  const isUntouched = () => latest !== undefined && latest.state !== null && stateOf(latest.copy) === latest.state
  if (!latest || latest.copy !== heldCopy || !isUntouched()) return false
  const [older, newer] = [await readBytesHeld(latest.copy), await readBytesHeld(path)].map(
    (content) => decodeNote(content).text,
  )
  if (!holdsLinesOf(newer!, older!) || !isUntouched()) return false
  if (newer === older) return true
  await files.writeFileBytes(latest.copy, bytes)
  latest.state = stateOf(latest.copy)
  return true
}

/** Keeps the file as it is in a copy beside it: in the one that the caller has locked, or a new one, whose path it returns. */
async function keepBesideHeld(path: string, heldCopy?: string): Promise<string | undefined> {
  const bytes = await files.readFileBytes(path)
  // A copy that can't be read, since it is locked for instance, is none to use again.
  if (await renewCopyHeld(path, bytes, heldCopy).catch(() => false)) return
  const suffix = noteFileSuffix(path)
  const title = basename(path, suffix)
  // The longest names leave no room for more.
  const short = Buffer.byteLength(title) > LONGEST_TITLE ? safeFileName(title) : title
  const start = `${dirname(path)}/${short} (other program`
  const copy = await takeFreeName(
    `${start})${suffix}`,
    (count) => `${start} ${count + 1})${suffix}`,
    (free) => unlessTaken(free, files.writeFileBytesNoReplace(free, bytes)),
  )
  latestCopies.set(path, { copy, state: stateOf(copy) })
  return copy
}

/** A note may have been deleted; but a disk that was taken out leaves an empty folder, or none. */
function assertVaultIsThere(): void {
  const vault = services?.getVaultPath()
  if (vault && (!existsSync(vault) || readdirSync(vault).length === 0)) throw vaultGone()
}

/** Editors that are told of the new place write there, and make no second note at the old one. */
async function tellIfMovedHeld(path: string, expected: string): Promise<void> {
  const vault = services?.getVaultPath()
  if (!vault || !isPathInside(path, vault)) return
  const newPath = await findMovedFile(vault, path, (candidate) => versionOf(candidate) === expected)
  // Some programs move the old file aside just before they put a new one in its place.
  if (newPath && versionOf(path) === null) services?.noteMoved(path, newPath)
}

/** The note as it stands on the disk; null when there is none, or none but the known version. Fails for one that is locked. */
export const readNoteText = (path: string, known?: string): Promise<NoteText | null> =>
  withLockedFileAccess([path], () => (known && versionOf(path) === known ? null : readHeld(path)), { exclusive: false })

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
  const copy = keepsOther ? latestCopies.get(path)?.copy : undefined
  return withLockedFileAccess(copy ? [path, copy] : [path], async () => {
    check?.()
    if (versionOf(path) !== expected) {
      const current = await readHeld(path)
      if (!current) {
        assertVaultIsThere()
        if (expected) await tellIfMovedHeld(path, expected)
      }
      return { current }
    }
    if (expected === null) return createHeld(path, text)
    const keptAs = keepsOther ? await keepBesideHeld(path, copy) : undefined
    const version = await unlessChanged(writeHeld(path, text, expected))
    return { ...(version ? { version } : { current: await readHeld(path) }), ...(keptAs && { keptAs }) }
  })
}

const unlessChanged = (writing: Promise<string>): Promise<string | null> =>
  writing.catch((error: unknown) => {
    if (errorCode(error) === CHANGED) return null
    throw error
  })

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
      if (written === null || (await unlessChanged(writeHeld(path, written, current!.version)))) return text
    }
    throw new Error('The note kept changing.')
  })
}
