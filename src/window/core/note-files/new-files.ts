import type { SqlValue } from '#shared/channels/index.ts'
import { NoteModel, type NoteInput } from '#shared/database/index.ts'
import { forwardSlashPath, isLockedFilePath, takeFreeName } from '#shared/paths/index.ts'
import { requireAppBridge } from '../runtime/bridge.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'

/** Returns false if something has that path already. It stays as it is, even if it came only a moment ago. */
export async function createNoteFile(fs: Pick<FsDriver, 'exists'>, path: string, text: string): Promise<boolean> {
  // Asked first, since the write reads what it finds, and returns it.
  if (await fs.exists(path)) return false
  return 'version' in (await requireAppBridge().writeNoteText(path, text, { expected: null }))
}

/** Old paths of files that are being renamed. */
const leftPaths = new Set<string>()
const HEARD_LATE = 1000

/** Whoever hears of the rename late would take a new file at the old path for the one that was there. */
export async function whileLeaving<Result>(given: string, rename: () => Promise<Result>): Promise<Result> {
  const path = forwardSlashPath(given)
  leftPaths.add(path)
  try {
    return await rename()
  } finally {
    setTimeout(() => leftPaths.delete(path), HEARD_LATE)
  }
}

export interface NewNoteFile {
  folder: string
  name: string
  suffix: string
  text: string
}

/** Creates a note under the first free one of "name", "name (1)", "name (2)" …, and returns that name. */
export const createUnderFreeName = (
  fs: Pick<FsDriver, 'exists'>,
  { folder, name, suffix, text }: NewNoteFile,
  numbered = (count: number) => `${name} (${count})`,
): Promise<string> =>
  takeFreeName(name, numbered, async (free) => {
    const path = `${folder}/${free}${suffix}`
    return !leftPaths.has(path) && (await createNoteFile(fs, path, text)) ? free : null
  })

/** Makes the words of a note searchable, in one step: another save of the note must not come between and leave two rows. */
export async function indexWords(db: RuntimeDatabase, path: string, title: string, text: string): Promise<void> {
  const row: SqlValue[] = [path, title, text]
  await db.batch([
    { kind: 'run', sql: 'DELETE FROM notes_fts WHERE path = ?', params: [path] },
    { kind: 'run', sql: 'INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)', params: row },
  ])
}

/** Only logs a failure, since the file exists: the index catches up later, for example once the disk has room again. */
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

/** New notes go to the inbox when there is one. */
export async function captureFolder(fs: Pick<FsDriver, 'exists'>, vaultPath: string): Promise<string> {
  const inbox = `${vaultPath}/Inbox`
  return (await fs.exists(inbox)) ? inbox : vaultPath
}
