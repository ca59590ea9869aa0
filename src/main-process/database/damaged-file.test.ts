import Database from 'better-sqlite3'
import { existsSync, readdirSync, readFileSync, renameSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import {
  type IndexDatabase,
  isWordIndexSound,
  openIndexDatabase,
  renewWordIndex,
  suspectDamage,
  writeFileAnewIfWanted,
} from './index.ts'

let folder: string
let file: string
let index: IndexDatabase
const open = () => (index = openIndexDatabase(file))

beforeEach(() => {
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  folder = tempFolder()
  file = join(folder, 'yorv.db')
  open()
  index.setPreference('vaultPath', '/v')
  for (let note = 0; note < 300; note++)
    index.upsertNote({ path: `/v/${note}.md`, title: 'a', created: 1, modified: 1 })
  index.getDb().close()
})
afterEach(() => {
  index.getDb().close()
  vi.restoreAllMocks()
})

const PAGE = 4096

function overwritePages(...pages: number[]) {
  const bytes = readFileSync(file)
  for (const page of pages) bytes.fill(0xff, page * PAGE, (page + 1) * PAGE)
  writeFileSync(file, bytes)
}

/** Overwrites the page that holds the last copy of this text. */
function scribble(text: string) {
  const at = readFileSync(file).lastIndexOf(text)
  expect(at).toBeGreaterThan(0)
  overwritePages(Math.floor(at / PAGE))
}

test.each([
  ['no database at all', () => writeFileSync(file, 'x'.repeat(10_000)), null],
  ['cut off', () => truncateSync(file, PAGE), null],
  ['found damaged while it was used', () => (scribble('/v/150.md'), suspectDamage(file)), '/v'],
])('a damaged file is kept, and a new one begins: %s', (_case, damage, vaultPath) => {
  damage()
  const damaged = readFileSync(file)
  open()
  expect(readFileSync(index.damagedFile!).equals(damaged)).toBe(true)
  expect(index.getPreference('vaultPath')).toBe(vaultPath)
  index.getDb().close()
  open()
  expect(index.damagedFile).toBeNull()
})

test('a bad page costs only its rows, and only of what the notes do not tell', () => {
  open()
  const connection = index.getDb()
  const capture = connection.prepare(`
    INSERT INTO inbox_captures (id, kind, source, raw_input, canonical_id, title, preview_json, actions_json,
      object_json, captured_at, last_seen_at, created_at, updated_at)
    VALUES (?, 'text', 'quick', ?, ?, 'a', '{}', '[]', '{}', '', '', 1, 1)`)
  const picture = connection.prepare(
    "INSERT INTO inbox_capture_blobs (id, capture_id, blob_type, local_path, created_at) VALUES (?, ?, 'image', '/p', 1)",
  )
  for (let at = 0; at < 300; at++) {
    capture.run(`capture-${at}.`, 'x'.repeat(500), `id-${at}`)
    picture.run(`picture-${at}`, `capture-${at}.`)
  }
  index.setLifecycleOverride('/v/20.md', 'idle')
  index.setEventNoteLink('event', '/v/20.md')
  // A vault that was left, with a note of a folder that is excluded there.
  connection.exec(
    "CREATE TABLE parked_rows (source TEXT, path TEXT, row TEXT); INSERT INTO parked_rows VALUES ('notes', '/w/a.md', '{}')",
  )
  index.upsertNote({ path: '/w/b.md', title: 'b', created: 1, modified: 1, lifecycle_override: 'idle' })
  connection.exec("CREATE TABLE vault7_notes AS SELECT * FROM notes WHERE path = '/w/b.md'")
  index.deleteNote('/w/b.md')
  // The captures that sync knows. If one of them were missing after the salvage, sync would delete it on all devices.
  connection.exec(
    "CREATE TABLE foundation_record_projection (natural_key TEXT); INSERT INTO foundation_record_projection VALUES ('id-150')",
  )
  connection.exec('UPDATE notes SET indexed_modified = 1')
  connection.close()
  for (const text of ['capture-100.text', 'capture-200.text', 'capture-299.text']) scribble(text)
  suspectDamage(file)

  open()
  const count = (table: string, where = 'TRUE') =>
    index.getDb().prepare(`SELECT count(*) FROM ${table} WHERE ${where}`).pluck().get()
  expect(count('inbox_captures')).toBeGreaterThan(300 - 3 * 8)
  expect(count('inbox_captures')).toBeLessThan(300)
  expect([count('inbox_capture_blobs'), count('notes', 'indexed_modified IS NULL')]).toEqual([300, 300])
  expect([
    count('parked_rows'),
    count('parked_rows', "path = '/w/b.md' AND row ->> 'lifecycle_override' = 'idle'"),
  ]).toEqual([2, 1])
  expect([index.getNote('/v/20.md')!.lifecycle_override, index.getEventNoteLink('event')?.note_path]).toEqual([
    'idle',
    '/v/20.md',
  ])
  expect(count('sqlite_master', "name = 'foundation_record_projection'")).toBe(0)
})

test('a bad page that leads to others does not cost their rows', () => {
  open()
  const add = index.getDb().prepare('INSERT INTO scratchpad_entries (content, created_at) VALUES (?, 1)')
  for (let at = 0; at < 300; at++) add.run('x'.repeat(500))
  const root = index.getDb().prepare("SELECT rootpage FROM sqlite_master WHERE name = 'scratchpad_entries'").pluck()
  const page = root.get() as number
  index.getDb().close()
  overwritePages(page - 1)
  suspectDamage(file)
  open()
  expect(index.getScratchpadCount()).toBe(300)
  expect(readdirSync(folder).filter((name) => name.includes('pages'))).toEqual([])
})

test('a damaged word index is left to be made anew: all else stays', async () => {
  open()
  const ADD = 'INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)'
  const add = index.getDb().prepare(ADD)
  for (let note = 0; note < 300; note++) add.run(`/v/${note}.md`, 'a', `garden ${note}word `.repeat(50))
  index.getDb().exec("UPDATE notes SET indexed_modified = 1; INSERT INTO notes_fts (notes_fts) VALUES ('optimize')")
  const leaves = index
    .getDb()
    .prepare<[], number>("SELECT pageno - 1 FROM dbstat WHERE name = 'notes_fts_data' AND pagetype = 'leaf'")
    .pluck()
    .all()
  index.getDb().close()
  overwritePages(...leaves)
  suspectDamage(file)

  open()
  const connection = index.getDb()
  expect([index.damagedFile, isWordIndexSound(connection)]).toEqual([null, false])
  expect(() => index.searchContent('garden')).toThrow(/malformed/)
  renewWordIndex(connection)
  expect([isWordIndexSound(connection), index.searchContent('garden')]).toEqual([true, []])
  expect([index.getNotesCount(), index.getNote('/v/1.md')!.indexed_modified]).toEqual([300, null])
  connection.prepare(ADD).run('/v/1.md', 'a', 'garden')
  expect(index.searchContent('garden')).toHaveLength(1)
  await writeFileAnewIfWanted(connection)
  expect(readFileSync(file).includes('217word')).toBe(false)
})

test('a renewed file does not take the log that the damaged one left, when the program ended between them', () => {
  open()
  index.setPreference('vaultPath', '/damaged')
  // A crash leaves the file together with its log.
  const log = readFileSync(`${file}-wal`)
  index.getDb().close()
  renameSync(file, `${file}-renewed`)
  writeFileSync(`${file}-wal`, log)
  const renewed = new Database(`${file}-renewed`)
  renewed.exec("UPDATE preferences SET value = '/renewed' WHERE key = 'vaultPath'")
  renewed.pragma('wal_checkpoint(TRUNCATE)')
  renewed.close()
  open()
  expect(index.getPreference('vaultPath')).toBe('/renewed')
})

test('a sound file that was suspected stays', () => {
  suspectDamage(file)
  open()
  expect([index.damagedFile, index.getNotesCount()]).toEqual([null, 300])
  expect(readdirSync(folder).filter((name) => !name.startsWith('yorv.db'))).toEqual([])
  expect(existsSync(`${file}-suspect`)).toBe(false)
})
