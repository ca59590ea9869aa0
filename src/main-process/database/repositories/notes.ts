import {
  UPSERT_NOTE,
  upsertNoteParams,
  type LifecycleBucket,
  type NoteInput,
  type NoteRow,
} from '#shared/database/index.ts'
import { computeNoteBucket } from '../note-bucket.ts'
import type { Connection } from '../types.ts'

const ROWS_AT_ONCE = 500

export function createNotesRepository(connection: Connection) {
  const upsert = connection.prepare<unknown[]>(UPSERT_NOTE)
  const find = connection.prepare<[string], NoteRow>('SELECT * FROM notes WHERE path = ?')
  const all = connection.prepare<[], NoteRow>('SELECT * FROM notes')
  const next = connection.prepare<[string, number], NoteRow>('SELECT * FROM notes WHERE path > ? ORDER BY path LIMIT ?')
  const count = connection.prepare<[], number>('SELECT count(*) FROM notes').pluck()
  const titles = connection.prepare<[], Pick<NoteRow, 'path' | 'title'>>('SELECT path, title FROM notes')
  const meta = connection.prepare<[], Pick<NoteRow, 'path' | 'created' | 'modified' | 'quick_capture'>>(
    'SELECT path, created, modified, quick_capture FROM notes',
  )
  const inBucket = connection.prepare<[string], NoteRow>('SELECT * FROM notes WHERE bucket = ?')
  const withoutBucket = connection.prepare<[], NoteRow>('SELECT * FROM notes WHERE bucket IS NULL')
  const remove = connection.prepare<[string]>('DELETE FROM notes WHERE path = ?')
  const setPin = connection.prepare<[string | null, string | null, string]>(
    'UPDATE notes SET lifecycle_override = ?, bucket = ? WHERE path = ?',
  )
  const setBucket = connection.prepare<[string | null, string]>('UPDATE notes SET bucket = ? WHERE path = ?')
  const setModified = connection.prepare<[{ path: string; modified: number }]>(
    'UPDATE notes SET modified = @modified WHERE path = @path AND modified IS NOT @modified',
  )

  function upsertNote(note: NoteInput) {
    // Saving makes a new file, whose birth says nothing of the note's: a capture is known by its first.
    const created = note.quick_capture ? (find.get(note.path)?.created ?? note.created) : note.created
    const bucket = created && note.modified ? computeNoteBucket({ ...note, created }) : null
    return upsert.run(...upsertNoteParams(note, bucket))
  }

  const bulkUpsertNotes = connection.transaction((notes: NoteInput[]) => {
    for (const note of notes) upsertNote(note)
  })

  function pin(path: string, override: LifecycleBucket | null): void {
    const row = find.get(path)
    if (row) setPin.run(override, computeNoteBucket({ ...row, lifecycle_override: override }), path)
  }

  function updateNoteBucket(path: string): void {
    const row = find.get(path)
    if (row) setBucket.run(computeNoteBucket(row), path)
  }

  const backfillBuckets = connection.transaction(() => {
    for (const row of withoutBucket.all()) {
      const bucket = computeNoteBucket(row)
      if (bucket) setBucket.run(bucket, row.path)
    }
  })

  return {
    upsertNote,
    bulkUpsertNotes: (notes: NoteInput[]): void => bulkUpsertNotes(notes),
    getNote: (path: string): NoteRow | undefined => find.get(path),
    getAllNotes: (): NoteRow[] => all.all(),
    /** Reads in pages: an open statement would make every write fail until the walk ends. */
    *iterateNotes(): Generator<NoteRow> {
      for (let rows = next.all('', ROWS_AT_ONCE); rows.length > 0; rows = next.all(rows.at(-1)!.path, ROWS_AT_ONCE)) {
        yield* rows
      }
    },
    getNotesCount: (): number => count.get()!,
    listNotePathsAndTitles: () => titles.all(),
    listNotesMeta: () => meta.all(),
    getNotesByBucket: (bucket: LifecycleBucket): NoteRow[] => inBucket.all(bucket),
    deleteNote: (path: string): void => void remove.run(path),
    setLifecycleOverride: (path: string, override: LifecycleBucket): void => pin(path, override),
    clearLifecycleOverride: (path: string): void => pin(path, null),
    updateNoteBucket,
    /** The file was saved, at this time. */
    noteSaved(path: string, modified: number): void {
      if (setModified.run({ path, modified }).changes) updateNoteBucket(path)
    },
    touchNoteModified: (path: string): void => void setModified.run({ path, modified: Date.now() }),
    backfillBuckets: (): void => backfillBuckets(),
  }
}
