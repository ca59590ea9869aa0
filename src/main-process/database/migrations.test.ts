import Database from 'better-sqlite3'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { INDEX_NAMES } from './indexes.ts'
import { INDEX_MIGRATIONS } from './migrations.ts'
import { openConnection } from './open-connection.ts'
import { getSchemaVersion, runMigrations } from './schema-version.ts'
import { TABLE_NAMES } from './tables.ts'
import type { Connection } from './types.ts'

let folder: string
let file: string
const opened: Connection[] = []

beforeEach(() => {
  folder = tempFolder()
  file = join(folder, 'yorv.db')
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

afterEach(() => {
  for (const connection of opened.splice(0)) connection.close()
  vi.restoreAllMocks()
})

function open(name = file): Connection {
  const connection = openConnection(name)
  opened.push(connection)
  return connection
}

/** A file as an older version left it. */
function writeOldFile(version: number, sql: string): void {
  const connection = new Database(file)
  connection.exec(sql)
  connection.pragma(`user_version = ${version}`)
  connection.close()
}

const applied = () => vi.mocked(console.log).mock.calls.map(([line]) => line)
const schema = (connection: Connection) =>
  connection.prepare('SELECT type, name, tbl_name, sql FROM sqlite_master ORDER BY type, name').all()
const columnsOf = (connection: Connection) =>
  Object.fromEntries(
    (connection.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all() as string[])
      .toSorted()
      .map((table) => [
        table,
        (connection.pragma(`table_info(${table})`) as { name: string }[]).map(({ name }) => name).toSorted(),
      ]),
  )

test('a new file gets the whole schema, and the next start changes nothing', () => {
  const first = open()
  const names = first
    .prepare(
      `SELECT name FROM sqlite_master
        WHERE type IN ('table', 'index') AND name NOT LIKE 'notes_fts%' AND name NOT LIKE 'sqlite_%'`,
    )
    .pluck()
    .all() as string[]
  expect([names, getSchemaVersion(first)]).toEqual([
    expect.arrayContaining([...TABLE_NAMES, ...INDEX_NAMES]),
    INDEX_MIGRATIONS.at(-1)!.version,
  ])
  expect(applied()).toEqual(INDEX_MIGRATIONS.map(({ version, name }) => `[db-migrations] applied v${version} ${name}`))
  const before = schema(first)
  expect(schema(open())).toEqual(before)
  expect(applied()).toHaveLength(INDEX_MIGRATIONS.length)
})

test('a file of the first version keeps its notes and tasks and gains all columns', () => {
  writeOldFile(
    0,
    `CREATE TABLE notes (path TEXT PRIMARY KEY, title TEXT, created INTEGER, modified INTEGER,
      quick_capture INTEGER DEFAULT 0);
    INSERT INTO notes VALUES ('/v/a.md', 'a', 1, 2, 1), ('/v/b.md', 'b', 1, 2, 0);
    CREATE TABLE action_items (id TEXT PRIMARY KEY, note_path TEXT NOT NULL, content_hash TEXT NOT NULL,
      line_number INTEGER, text TEXT NOT NULL, status TEXT DEFAULT 'open', checked INTEGER DEFAULT 0, priority TEXT,
      due_date TEXT, created_at TEXT NOT NULL, started_at TEXT, completed_at TEXT, updated_at TEXT NOT NULL,
      original_note_path TEXT);
    INSERT INTO action_items (id, note_path, content_hash, text, status, created_at, updated_at) VALUES
      ('3', '/v/a.md', 'h', 'Copied @task:abcd1234', 'open', '', ''),
      ('1', '/v/a.md', 'h', 'Pay #home @task:abcd1234', 'open', '', ''),
      ('2', '/v/a.md', 'h', 'Long @task:ABCDEFGHIJ', 'done', '', ''),
      ('4', '/v/a.md', 'h', 'Gone @task:zzzzzzzz', 'orphaned', '', '');
    CREATE TABLE audio_recordings (id TEXT PRIMARY KEY, note_path TEXT NOT NULL, file_path TEXT NOT NULL,
      duration_ms INTEGER NOT NULL, size_bytes INTEGER NOT NULL, mime_type TEXT NOT NULL, recorded_at INTEGER NOT NULL,
      device_id TEXT, transcript_status TEXT NOT NULL DEFAULT 'pending', transcript_provider TEXT,
      transcript_completed_at INTEGER, transcript_error TEXT)`,
  )
  const connection = open()
  expect(connection.prepare('SELECT path, lifecycle_override, state FROM notes').all()).toEqual([
    { path: '/v/a.md', lifecycle_override: 'inbox', state: 'Active' },
    { path: '/v/b.md', lifecycle_override: null, state: 'Active' },
  ])
  expect(connection.prepare('SELECT id, task_id, clean_text FROM action_items ORDER BY id').all()).toEqual([
    { id: '1', task_id: 'abcd1234', clean_text: 'Pay' },
    { id: '2', task_id: 'ABCDEFGH', clean_text: expect.stringMatching(/^Long/) },
    { id: '3', task_id: null, clean_text: 'Copied' },
    { id: '4', task_id: null, clean_text: null },
  ])
  expect(columnsOf(connection)).toEqual(columnsOf(open(':memory:')))
})

test('boards lose their foreign key, and sync states without a vault are dropped', () => {
  writeOldFile(
    5,
    `CREATE TABLE notes (path TEXT PRIMARY KEY, title TEXT, created INTEGER, modified INTEGER);
    CREATE TABLE kanban_boards (id TEXT PRIMARY KEY, note_path TEXT NOT NULL UNIQUE, name TEXT NOT NULL,
      color TEXT, task_count INTEGER, created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
      FOREIGN KEY (note_path) REFERENCES notes(path));
    CREATE TABLE sync_state (file_path TEXT PRIMARY KEY, blob_id TEXT NOT NULL, local_version INTEGER,
      remote_version INTEGER, local_hash TEXT NOT NULL, last_synced_at INTEGER, sync_status TEXT);
    INSERT INTO sync_state (file_path, blob_id, local_hash) VALUES ('a.md', 'blob', 'hash')`,
  )
  const connection = open()
  connection.exec("INSERT INTO kanban_boards VALUES ('1', '/without/note', 'Board', 'blue', 0, '', '')")
  expect(connection.prepare('SELECT count(*) FROM sync_state').pluck().get()).toBe(0)
  expect(applied()).toHaveLength(INDEX_MIGRATIONS.length - 5)
})

test('notes whose links or tasks hold marks of direction are read again', () => {
  const old = open()
  old.exec(`INSERT INTO notes (path, title, created, modified, indexed_modified) VALUES
      ('/v/a.md', 'a', 1, 2, 2), ('/v/b.md', 'b', 1, 2, 2), ('/v/c.md', 'c', 1, 2, 2);
    INSERT INTO backlinks (source_path, target_name) VALUES ('/v/a.md', '\u2068Plan\u2069'), ('/v/c.md', 'Plan');
    INSERT INTO action_items (id, note_path, content_hash, text, created_at, updated_at) VALUES
      ('1', '/v/b.md', 'h', 'Call 📅 2026-12-29\u200e', '', ''), ('2', '/v/c.md', 'h', 'Call 📅 2026-12-29', '', '')`)
  old.pragma('user_version = 26')
  const read = open().prepare('SELECT path FROM notes WHERE indexed_modified IS NULL').pluck()
  expect(read.all()).toEqual(['/v/a.md', '/v/b.md'])
})

test('resolved conflicts count as reviewed, except local copies kept beside the original', () => {
  writeOldFile(
    22,
    `CREATE TABLE sync_conflicts (id TEXT PRIMARY KEY, local_vault_path TEXT NOT NULL, remote_vault_id TEXT NOT NULL,
      original_path TEXT NOT NULL, conflict_copy_path TEXT NOT NULL, original_kept TEXT NOT NULL,
      file_kind TEXT NOT NULL, status TEXT NOT NULL, resolution TEXT, created_at INTEGER NOT NULL, resolved_at INTEGER);
    INSERT INTO sync_conflicts VALUES
      ('mine', '/v', 'r', 'a.md', 'a (sync conflict local 1).md', 'local', 'text', 'resolved', 'mine', 1, 5),
      ('both', '/v', 'r', 'b.md', 'b (sync conflict local 1).md', 'local', 'text', 'resolved', 'both', 1, 6),
      ('open', '/v', 'r', 'c.md', 'c (sync conflict local 1).md', 'local', 'text', 'unresolved', NULL, 1, NULL)`,
  )
  const reviewed = open().prepare('SELECT id, reviewed_at FROM sync_conflicts').raw().all()
  expect(Object.fromEntries(reviewed as [string, number][])).toEqual({ mine: 5, both: null, open: null })
})

test('boards and voice notes that an earlier version has indexed are read once more', () => {
  writeOldFile(
    23,
    `CREATE TABLE notes (path TEXT PRIMARY KEY, title TEXT, created INTEGER, modified INTEGER, indexed_modified INTEGER);
    INSERT INTO notes VALUES ('/v/a.md', 'a', 1, 5, 5), ('/v/Mind.brain', 'Mind', 1, 5, 5), ('/v/v.md', 'v', 1, 5, 5);
    CREATE TABLE audio_recordings (id TEXT PRIMARY KEY, note_path TEXT, transcript_status TEXT, recorded_at INTEGER,
      transcript_started_at INTEGER);
    INSERT INTO audio_recordings (id, note_path) VALUES ('1', '/v/v.md')`,
  )
  const indexed = open().prepare('SELECT path, indexed_modified FROM notes').raw().all()
  expect(Object.fromEntries(indexed as [string, number][])).toEqual({
    '/v/a.md': 5,
    '/v/Mind.brain': null,
    '/v/v.md': null,
  })
})

test('cards and jots of notes that are protected already go; a quick capture from before knows its note', () => {
  const older = open()
  older.exec(`
    INSERT INTO notes (path, title, created, quick_capture) VALUES
      ('/v/a.md.yorv-lock', 'a', 50000, 1), ('/v/b.md', 'b', 60000, 1), ('/v/c.md', 'c', 89000, 0);
    INSERT INTO scratchpad_entries (content, created_at, promoted_to) VALUES
      ('gone', 1, '/v/a.md.yorv-lock'), ('kept', 1, '/v/b.md'), ('only here', 1, NULL)`)
  const add = older.prepare(`
    INSERT INTO inbox_captures (id, canonical_id, source, created_at, kind, raw_input, title, preview_json, actions_json,
      object_json, captured_at, last_seen_at, updated_at) VALUES (@id, @id, @source, @at, 'text', '', '', '', '', '', '', '', 1)`)
  add.run({ id: 'a', source: 'quick_capture', at: 50100 })
  add.run({ id: 'b', source: 'quick_capture', at: 60100 })
  add.run({ id: 'only here', source: 'quick_capture', at: 90000 })
  add.run({ id: 'copied', source: 'clipboard', at: 50100 })
  older.pragma('user_version = 25')
  const connection = open()
  expect(connection.prepare('SELECT id, note_path FROM inbox_captures ORDER BY id').raw().all()).toEqual([
    ['b', '/v/b.md'],
    ['copied', null],
    ['only here', null],
  ])
  expect(connection.prepare('SELECT content FROM scratchpad_entries').pluck().all()).toEqual(['kept', 'only here'])
})

test('a failing migration leaves the file as it was and stops the later ones', () => {
  const connection = new Database(':memory:')
  opened.push(connection)
  const create = (version: number, table: string) => ({
    version,
    name: table,
    apply: (target: Connection) => void target.exec(`CREATE TABLE ${table} (id); ${table === 'bad' ? 'oops' : ''}`),
  })
  expect(() => runMigrations(connection, [create(3, 'late'), create(2, 'bad'), create(1, 'good')])).toThrow('syntax')
  expect([Object.keys(columnsOf(connection)), getSchemaVersion(connection)]).toEqual([['good'], 1])
  expect(vi.mocked(console.error).mock.calls[0]![0]).toBe('[db-migrations] FAILED v2 bad:')
  expect(() => runMigrations(connection, [create(0, 'zero')])).toThrow('Migration version must be positive, got 0')
})

test('the conflict journal of an older file gains its review columns', () => {
  const connection = open()
  const expected = columnsOf(connection)
  connection.exec(`DROP TABLE sync_conflict_resolution_history;
    ALTER TABLE sync_conflict_resolution_journal DROP COLUMN review_reason;
    ALTER TABLE sync_conflict_resolution_journal DROP COLUMN attempt_id`)
  expect(columnsOf(open())).toEqual(expected)
})
