import { readFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { openVectorStore, type VectorStore } from '../indexing/embeddings/vector-store.ts'
import { isPathInside } from '../vault/is-path-inside.ts'
import { eraseDeletedWords } from './erase-words.ts'
import { type IndexDatabase, openIndexDatabase } from './index.ts'
import { INDEX_MIGRATIONS } from './migrations.ts'
import { createParkedRows, pathsBelow, unparkRows } from './parked-rows.ts'
import type { Connection } from './types.ts'
import { changeVaultTables } from './vault-tables.ts'

let file: string
let index: IndexDatabase
let connection: Connection
let store: VectorStore

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  file = `${tempFolder()}/yorv.db`
  index = openIndexDatabase(file)
  connection = index.getDb()
  store = openVectorStore(connection)
  index.setPreference('vaultPath', '/v')
})
afterEach(() => {
  connection.close()
  vi.restoreAllMocks()
})

const ask = (sql: string) => connection.prepare(sql).pluck().all()

function open(next: string): void {
  const old = index.getPreference('vaultPath')!
  const isOutdated = (vault: string) => isPathInside(vault, next) || isPathInside(next, vault)
  changeVaultTables(connection, { old, next, isOutdated, store: () => index.setPreference('vaultPath', next) })
}

/** A note with words, a vector, and all that its file doesn't tell. */
function addNote(path: string, text = 'heron'): void {
  index.upsertNote({ path, title: 'a', created: 1, modified: 5, lifecycle_override: 'idle' })
  connection.prepare('UPDATE notes SET indexed_modified = 5 WHERE path = ?').run(path)
  connection.prepare("INSERT INTO notes_fts (path, title, content) VALUES (?, 'a', ?)").run(path, text)
  index.updateTagsForNote(path, [`tag-${text}`])
  index.upsertAutoTag(path, 'no', 'words', 0.5)
  index.rejectAutoTag(path, 'no')
  index.upsertKanbanBoard({ id: path, notePath: path, name: 'board', color: 'blue', taskCount: 0 })
  index.insertAudioRecording({
    id: path,
    note_path: path,
    file_path: `${path}.webm`,
    duration_ms: 1,
    size_bytes: 1,
    mime_type: '',
    recorded_at: 1,
  })
  const chunk = { chunkIndex: 0, chunkText: text, heading: null, charOffset: 0, embeddingHash: text }
  store.storeNoteEmbeddings(path, [chunk], [new Float32Array(384).fill(1)])
}

/** Stands for the listing of the vault, which brings rows back that wait for their notes. */
function listVault(): void {
  createParkedRows(connection)
  unparkRows(connection, pathsBelow('/v'))
}

/** The names and definitions of everything that the open vault's tables consist of. */
const schema = () =>
  ask(`SELECT type || ' ' || name || ' ' || replace(replace(replace(coalesce(sql, ''), '"', ''), '''', ''), ' (', '(') FROM (
      SELECT * FROM sqlite_master UNION ALL SELECT * FROM sqlite_temp_master)
    WHERE tbl_name NOT GLOB 'vault[0-9]*' AND tbl_name NOT IN ('kept_vaults', 'parked_rows') ORDER BY 1`)

test('each vault has the same tables, indexes and triggers, and nothing of another one', () => {
  const fresh = schema()
  addNote('/v/a.md')
  for (const vault of ['/w', '/x', '/w', '/v', '/w']) {
    open(vault)
    expect(schema()).toEqual(fresh)
    expect(ask('PRAGMA foreign_key_check')).toEqual([])
  }
  for (const table of ['notes', 'notes_fts', 'tags', 'auto_tags', 'note_chunks', 'vec_chunks', 'kanban_boards'])
    expect(ask(`SELECT count(*) FROM ${table}`), table).toEqual([0])
  expect(ask('PRAGMA integrity_check')).toEqual(['ok'])
})

const ADDED = { version: 1000, name: 'test', isForEachVault: true, apply: () => {} }

test.each([
  ['after another one', ['/w'], true],
  ['after four others', ['/1', '/2', '/3', '/4'], true],
  ['after five others', ['/1', '/2', '/3', '/4', '/5'], false],
  // There, notes may be changed, deleted or protected.
  ['after a folder in it', ['/v/sub'], false],
  ['after the folder above it', ['/w', '/'], false],
])('a vault that comes back %s keeps what its files do not tell', (_case, others, isKept) => {
  addNote('/v/a.md')
  for (const vault of others) open(vault)
  open('/v')
  listVault()
  expect([
    ask("SELECT path || lifecycle_override || coalesce(indexed_modified, '') FROM notes"),
    ask('SELECT tag FROM auto_tags'),
    ask('SELECT id FROM audio_recordings'),
    ask('SELECT name FROM kanban_boards'),
    ask("SELECT path FROM notes_fts WHERE notes_fts MATCH 'heron'"),
    ask('SELECT count(*) FROM vec_chunks'),
  ]).toEqual([
    [isKept ? '/v/a.mdidle5' : '/v/a.mdidle'],
    ['no'],
    ['/v/a.md'],
    ['board'],
    isKept ? ['/v/a.md'] : [],
    [Number(isKept)],
  ])
  expect(ask("SELECT name FROM sqlite_master WHERE name GLOB 'vault*_notes'").length).toBeLessThanOrEqual(4)
  index.deleteNote('/v/a.md')
  expect(ask('SELECT (SELECT count(*) FROM vec_chunks) + (SELECT count(*) FROM note_chunks_fts_docsize)')).toEqual([0])
})

test('what describes the tables of a vault leaves and returns with them, and later migrations follow', () => {
  addNote('/v/a.md')
  for (const key of ['tasks.readBy', 'fullTextMove:/v/Old']) index.setPreference(key, key)
  open('/w')
  expect(['tasks.readBy', 'fullTextMove:/v/Old'].map(index.getPreference)).toEqual([null, null])
  const apply = vi.fn(() => void connection.exec('UPDATE notes SET indexed_modified = NULL'))
  INDEX_MIGRATIONS.push({ ...ADDED, apply })
  try {
    open('/x')
    expect(apply).not.toHaveBeenCalled()
    open('/v')
  } finally {
    INDEX_MIGRATIONS.pop()
  }
  expect(['tasks.readBy', 'fullTextMove:/v/Old'].map(index.getPreference)).toEqual([
    'tasks.readBy',
    'fullTextMove:/v/Old',
  ])
  expect(ask('SELECT indexed_modified FROM notes')).toEqual([null])
})

test('without room for the change, the old vault stays open and whole', () => {
  addNote('/v/a.md')
  const before = schema()
  const pages = ask('PRAGMA page_count')[0] as number
  let failures = 0
  for (let room = 0; index.getPreference('vaultPath') === '/v'; room += 5) {
    connection.pragma(`max_page_count = ${pages + room}`)
    try {
      open('/w')
    } catch (error) {
      failures++
      expect(String(error)).toContain('full')
      expect([schema(), ask('SELECT path FROM notes'), ask('SELECT count(*) FROM vec_chunks')]).toEqual([
        before,
        ['/v/a.md'],
        [1],
      ])
      index.setPreference('goes', 'on')
    }
  }
  expect(failures).toBeGreaterThan(3)
})

test.each([
  ['before', ['oyag'], 1],
  // The whole vault is indexed anew.
  ['after', [], 0],
])('no word stays of a note that was encrypted shortly %s its vault was left', async (when, leftWords, leftVectors) => {
  addNote('/v/a.md', 'xylophone')
  addNote('/v/b.md', 'voyage')
  const encrypt = () => index.protectNote('/v/a.md', '/v/a.md.yorv-lock')
  if (when === 'before') await encrypt()
  open('/w')
  if (when === 'after') await encrypt()
  await eraseDeletedWords(connection)
  const bytes = ['', '-wal'].map((part) => readFileSync(file + part, 'latin1')).join('')
  expect(['ylophon', 'uagmir', 'oyag'].filter((word) => bytes.includes(word))).toEqual(leftWords)

  open('/v')
  listVault()
  expect(ask('SELECT path || lifecycle_override FROM notes ORDER BY path')).toEqual([
    '/v/a.md.yorv-lockidle',
    '/v/b.mdidle',
  ])
  expect(ask('SELECT count(*) FROM vec_chunks')).toEqual([leftVectors])
})
