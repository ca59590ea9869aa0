import type { SqlValue } from '#shared/channels/index.ts'
import { NoteModel, type NoteInput } from '#shared/database/index.ts'
import { NOTE_LOCKED } from '#shared/notes/index.ts'
import {
  forwardSlashPath,
  isAtOrBelow,
  isLockedFilePath,
  isNameTaken,
  localDateKey,
  LOCKED_FILE_SUFFIX,
  takeFreeName,
} from '#shared/paths/index.ts'
import { errorCode } from '#shared/result.ts'
import { requireAppBridge } from '../runtime/bridge.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import { isInsideProtectedFolder } from './note-paths.ts'

/**
 * Creates a note's file. Returns false, and changes nothing, if something has that path already, even if another
 * program created it just now.
 */
export async function createNoteFile(fs: Pick<FsDriver, 'exists'>, path: string, text: string): Promise<boolean> {
  // Checked first, since a refused write would also read and return the existing file.
  if (await fs.exists(path)) return false
  return 'version' in (await requireAppBridge().writeNoteText(path, text, { expected: null }))
}

/** The renames that are not finished, each with the old paths. */
const running = new Set<{ paths: ReadonlySet<string>; end: Promise<unknown> }>()
export const isBeingLeft = (path: string): boolean => [...running].some(({ paths }) => paths.has(path))

/**
 * Returns the end of the rename that this file takes part in, if there is one. Until then the file may have left its
 * path, although the window still knows it by this path.
 */
export const endOfRename = (path: string): Promise<unknown> | undefined =>
  [...running].find(({ paths }) => [...paths].some((old) => isAtOrBelow(path, old)))?.end

/** Keeps new notes away from the old paths of files until the window knows the new ones. */
export async function whileLeaving<Result>(given: readonly string[], rename: () => Promise<Result>): Promise<Result> {
  const renaming = rename()
  const entry = { paths: new Set(given.map(forwardSlashPath)), end: renaming.catch(() => {}) }
  running.add(entry)
  try {
    return await renaming
  } finally {
    running.delete(entry)
  }
}

/** New notes that are shown before their files exist, by the path that each will most likely get. */
const coming = new Map<string, Promise<string>>()

export function showWhileComing(path: string, making: Promise<string | undefined>): void {
  const real = making.then((made) => made ?? path)
  coming.set(path, real)
  void real.finally(() => coming.delete(path))
}

export const isComing = (path: string): boolean => coming.has(path)

/** The path of a note whose file may still be on its way to the disk. */
export const pathOnDisk = async (path: string): Promise<string> => (await coming.get(path)) ?? path

export interface NewNoteFile {
  vaultPath: string
  folder: string
  name: string
  /** The name was taken from the text. In a protected folder, where anybody can read the names, the file gets another. */
  isNameFromText?: boolean
  /** Without that of encrypted files. */
  suffix: string
  text: string
}

type Numbered = (name: string, count: number) => string

/**
 * Creates a file with the first free name of "name", "name (1)", "name (2)" …, and returns this name and the path. The
 * main process encrypts what is written in a protected folder.
 */
export async function createUnderFreeName(
  fs: Pick<FsDriver, 'exists'>,
  file: NewNoteFile,
  numbered: Numbered = (name, count) => `${name} (${count})`,
): Promise<{ name: string; path: string }> {
  const { vaultPath, folder, text } = file
  const isProtected = await isInsideProtectedFolder(fs, forwardSlashPath(vaultPath), folder)
  const suffix = isProtected ? file.suffix + LOCKED_FILE_SUFFIX : file.suffix
  const wanted = isProtected && file.isNameFromText ? `Note ${localDateKey(new Date())}` : file.name
  const create = async (name: string) => {
    const path = `${folder}/${name}${suffix}`
    const isForAnother = name !== wanted && coming.has(path)
    if (isForAnother || isBeingLeft(path) || (await isNameTaken(fs, path))) return null
    return (await createNoteFile(fs, path, text)) ? { name, path } : null
  }
  try {
    return await takeFreeName(wanted, (count) => numbered(wanted, count), create)
  } catch (error) {
    // The folder may have lost its password since it was looked at.
    const isOpenNow =
      isProtected && errorCode(error) === NOTE_LOCKED && !(await isInsideProtectedFolder(fs, vaultPath, folder))
    if (isOpenNow) return createUnderFreeName(fs, file, numbered)
    throw error
  }
}

/** Adds a note's words to the search in one batch. Otherwise two saves of the same note could leave two rows. */
export async function indexWords(db: RuntimeDatabase, path: string, title: string, text: string): Promise<void> {
  const row: SqlValue[] = [path, title, text]
  await db.batch([
    { kind: 'run', sql: 'DELETE FROM notes_fts WHERE path = ?', params: [path] },
    { kind: 'run', sql: 'INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)', params: row },
  ])
}

/**
 * Adds a new note to the index. It only logs a failure, since the file exists: the index adds the note later, for
 * example once the disk has space again.
 */
export async function indexNewNote(
  db: RuntimeDatabase,
  fs: Pick<FsDriver, 'stat'>,
  note: Omit<NoteInput, 'created' | 'modified'>,
  text: string,
): Promise<void> {
  try {
    const { created, modified } = await fs.stat(note.path)
    await NoteModel.upsert(db, { ...note, created: +created, modified: +modified })
    if (!isLockedFilePath(note.path)) await indexWords(db, note.path, note.title, text)
  } catch (error) {
    console.warn('[notes] A new note could not be indexed:', error)
  }
}

/** Returns the folder for new notes: the inbox, if there is one. */
export async function captureFolder(fs: Pick<FsDriver, 'exists'>, vaultPath: string): Promise<string> {
  const inbox = `${vaultPath}/Inbox`
  return (await fs.exists(inbox)) ? inbox : vaultPath
}
