import { DAY_MS } from '../paths/date-keys.ts'
import type { SqlValue } from '../channels/results.ts'
import type { Scope } from './types.ts'

export type LifecycleBucket = 'inbox' | 'active' | 'idle'

/** A row of `notes`. Times are milliseconds. */
export interface NoteRow {
  path: string
  title: string | null
  created: number | null
  modified: number | null
  /** The file's time at the last complete indexing. */
  indexed_modified: number | null
  quick_capture: number | null
  /** The bucket the user pinned the note to. */
  lifecycle_override: string | null
  bucket: string | null
  intent: string | null
  state: string | null
  confidence: number | null
  summary: string | null
  last_analyzed: number | null
  /** When the user last made the note active. It ages from then on, unless it was saved later. */
  activated: number | null
}

export interface NoteInput {
  path: string
  title: string
  created: number | null
  modified: number | null
  quick_capture?: number | null
  lifecycle_override?: string | null
}

type Database = Pick<Scope, 'query' | 'run'>

const ACTIVE_FOR_MS = 5 * DAY_MS

function lifecycleBucketOf(row: {
  modified: number | null
  quick_capture?: number | null
  lifecycle_override?: string | null
  activated?: number | null
}): string {
  if (row.lifecycle_override) return row.lifecycle_override
  if (row.quick_capture === 1 && !row.activated) return 'inbox'
  return Date.now() - Math.max(row.modified ?? 0, row.activated ?? 0) < ACTIVE_FOR_MS ? 'active' : 'idle'
}

/** `title` and times follow the file; a capture mark and a pin stay until they are replaced. */
export const UPSERT_NOTE = `
  INSERT INTO notes (path, title, created, modified, quick_capture, lifecycle_override, bucket)
  VALUES (?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (path) DO UPDATE SET
    title = excluded.title,
    modified = excluded.modified,
    quick_capture = coalesce(excluded.quick_capture, quick_capture),
    lifecycle_override = coalesce(excluded.lifecycle_override, lifecycle_override),
    bucket = iif(activated > excluded.modified, bucket, excluded.bucket)`

export function upsertNoteParams(note: NoteInput, bucket: string | null): SqlValue[] {
  const { path, title, created, modified, quick_capture = null, lifecycle_override = null } = note
  return [path, title, created, modified, quick_capture, lifecycle_override, bucket]
}

async function moveTo(db: Database, path: string, override: 'inbox' | 'idle' | null): Promise<NoteRow | null> {
  const row = await NoteModel.find(db, path)
  if (!row) return null
  const bucket = lifecycleBucketOf({ ...row, lifecycle_override: override })
  await db.run('UPDATE notes SET lifecycle_override = ?, bucket = ? WHERE path = ?', [override, bucket, path])
  return NoteModel.find(db, path)
}

/** Notes over an asynchronous database: the main process's observed one, or a window's way to it. */
export const NoteModel = {
  all: (db: Database): Promise<NoteRow[]> => db.query<NoteRow>('SELECT * FROM notes'),

  async find(db: Database, path: string): Promise<NoteRow | null> {
    const [row] = await db.query<NoteRow>('SELECT * FROM notes WHERE path = ?', [path])
    return row ?? null
  },

  async upsert(db: Database, note: NoteInput): Promise<void> {
    const timed = typeof note.created === 'number' && typeof note.modified === 'number'
    await db.run(UPSERT_NOTE, upsertNoteParams(note, timed ? lifecycleBucketOf(note) : null))
  },

  async destroy(db: Database, path: string): Promise<true> {
    await db.run('DELETE FROM notes WHERE path = ?', [path])
    await db.run('DELETE FROM notes_fts WHERE path = ?', [path])
    return true
  },

  async indexContent(db: Database, path: string, title: string, content: string): Promise<void> {
    await db.run('DELETE FROM notes_fts WHERE path = ?', [path])
    await db.run('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)', [path, title, content])
  },

  async touchModified(db: Database, path: string, time = Date.now()): Promise<boolean> {
    return (await db.run('UPDATE notes SET modified = ? WHERE path = ?', [time, path])).changes > 0
  },

  async updateAttachmentPath(db: Database, oldNotePath: string, newNotePath: string): Promise<void> {
    await db.run('UPDATE note_attachments SET note_path = ? WHERE note_path = ?', [newNotePath, oldNotePath])
  },

  async moveToActive(db: Database, path: string, time = Date.now()): Promise<NoteRow | null> {
    await db.run('UPDATE notes SET activated = ? WHERE path = ?', [time, path])
    return moveTo(db, path, null)
  },

  moveToInbox: (db: Database, path: string): Promise<NoteRow | null> => moveTo(db, path, 'inbox'),
  moveToIdle: (db: Database, path: string): Promise<NoteRow | null> => moveTo(db, path, 'idle'),
}
