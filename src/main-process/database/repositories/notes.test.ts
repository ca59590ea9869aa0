import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NoteModel } from '#shared/database/index.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase, type IndexDatabase } from '../index.ts'

let database: IndexDatabase
const DAY = 86_400_000
const now = Date.UTC(2026, 4, 20)

beforeEach(() => {
  vi.useFakeTimers({ now, toFake: ['Date'] })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  database = openIndexDatabase(':memory:')
})

afterEach(() => {
  database.getDb().close()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const note = (path: string, more: object = {}) => ({ path, title: path, created: now, modified: now, ...more })
const bucketOf = (path: string) => database.getNote(path)?.bucket

test.each([
  ['a fresh capture', { quick_capture: 1 }, 'inbox', 'inbox'],
  ['an edited capture', { quick_capture: 1, modified: now + 3000 }, 'active', 'inbox'],
  ['five days and 23 hours old', { modified: now - 6 * DAY + 3_600_000 }, 'active', 'idle'],
  ['six days old', { modified: now - 6 * DAY }, 'idle', 'idle'],
  ['pinned', { lifecycle_override: 'idle' }, 'idle', 'idle'],
  ['without a time of creation', { created: 0 }, null, 'active'],
])('the bucket of a note: %s', async (_, more, stored, modelled) => {
  database.upsertNote(note('a', more))
  const db = createCallbackDb(getTransactionScope(database.getDb()))
  await NoteModel.upsert(db, note('b', more))
  expect([bucketOf('a'), bucketOf('b')]).toEqual([stored, modelled])
})

test('a file that changes keeps its pin, its capture mark and its time of creation', () => {
  database.upsertNote(note('a', { quick_capture: 1, lifecycle_override: 'idle', created: 5 }))
  database.bulkUpsertNotes([note('a', { title: 'new' }), note('b')])
  expect(database.getNote('a')).toMatchObject({
    title: 'new',
    created: 5,
    quick_capture: 1,
    lifecycle_override: 'idle',
    bucket: 'active',
  })
  database.setLifecycleOverride('a', 'inbox')
  database.setLifecycleOverride('missing', 'inbox')
  expect([bucketOf('a'), database.getNotesCount()]).toEqual(['inbox', 2])
  database.clearLifecycleOverride('a')
  expect(bucketOf('a')).toBe('active')
})

test('buckets that are missing are filled shortly after the start', async () => {
  database.upsertNote(note('a', { created: 0 }))
  await vi.waitFor(() => expect(bucketOf('a')).toBe('active'))
})

test('notes can be changed while they are walked through', () => {
  database.bulkUpsertNotes(Array.from({ length: 1200 }, (_, number) => note(`${number}`)))
  const walked = [...database.iterateNotes()].map(({ path }) => {
    database.touchNoteModified(path)
    return path
  })
  expect(new Set(walked).size).toBe(1200)
})

test('an activated note stays active when its file is listed again, also under another name', async () => {
  const old = { quick_capture: 1, created: now - 9 * DAY, modified: now - 9 * DAY }
  database.upsertNote(note('/v/a.md', old))
  await NoteModel.moveToActive(getTransactionScope(database.getDb()), '/v/a.md')
  database.upsertNote(note('/v/a.md', old))
  expect(bucketOf('/v/a.md')).toBe('active')
  await database.moveNotePaths('/v/a.md', '/v/b.md')
  database.updateNoteBucket('/v/b.md')
  expect(bucketOf('/v/b.md')).toBe('active')
  vi.setSystemTime(now + 6 * DAY)
  database.updateNoteBucket('/v/b.md')
  expect(bucketOf('/v/b.md')).toBe('idle')
})

test('the model moves notes between buckets and answers their rows', async () => {
  const db = getTransactionScope(database.getDb())
  database.upsertNote(note('a', { quick_capture: 1, modified: now - 9 * DAY }))
  expect(await NoteModel.moveToIdle(db, 'a')).toMatchObject({ bucket: 'idle', lifecycle_override: 'idle' })
  expect(await NoteModel.moveToActive(db, 'a')).toMatchObject({
    bucket: 'active',
    lifecycle_override: null,
    modified: now - 9 * DAY,
  })
  expect(await NoteModel.moveToInbox(db, 'missing')).toBeNull()
  await NoteModel.indexContent(db, 'a', 'a', 'first')
  await NoteModel.indexContent(db, 'a', 'a', 'second')
  expect(await db.query('SELECT content FROM notes_fts')).toEqual([{ content: 'second' }])
  await NoteModel.destroy(db, 'a')
  expect([await NoteModel.all(db), await db.query('SELECT path FROM notes_fts')]).toEqual([[], []])
})
