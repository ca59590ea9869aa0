import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { noteBaseName } from '#shared/paths/index.ts'
import type { NoteFilter } from '#shared/search/index.ts'
import { openIndexDatabase, type IndexDatabase } from '../../database/index.ts'
import { completeChunkWords, renewDamagedChunkWords } from '../embeddings/chunk-words.ts'
import { openVectorStore, type VectorStore } from '../embeddings/vector-store.ts'
import type { IndexReader } from './index-reader.ts'
import { createReaderJobs, type ReaderJobs } from './reader-jobs.ts'

let index: IndexDatabase
let store: VectorStore
let reader: ReaderJobs

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  index = openIndexDatabase(':memory:')
  store = openVectorStore(index.getDb())
  reader = createReaderJobs(index.getDb())
})
afterEach(() => {
  index.getDb().close()
  vi.restoreAllMocks()
})

/**
 * A vector with this cosine to the question, which lies on the first axis: 1 means the same, 0 has nothing in common.
 */
const vectorAt = (cosine: number) => {
  const vector = new Float32Array(384)
  vector.set([cosine, Math.sqrt(1 - cosine ** 2)])
  return vector
}

function add(path: string, ...chunks: [text: string, cosine: number][]) {
  index.upsertNote({ path, title: noteBaseName(path), created: 1, modified: 1 })
  const text = chunks.map(([text]) => text).join('\n\n')
  index.getDb().prepare('INSERT INTO notes_fts VALUES (?, ?, ?)').run(path, noteBaseName(path), text)
  store.storeNoteEmbeddings(
    path,
    chunks.map(([chunkText], at) => ({
      chunkIndex: at,
      chunkText,
      heading: null,
      charOffset: 0,
      embeddingHash: `${at}`,
    })),
    chunks.map(([, cosine]) => vectorAt(cosine)),
  )
}

function search(query: string, limit = 10, folder?: string, filter?: NoteFilter) {
  const byWords = reader.searchContent(query, limit * 2, folder, null, filter)
  const found = reader.hybridSearch({ query, vector: vectorAt(1), byWords, limit, folder, filter })
  return found.map(({ path, source }) => [noteBaseName(path), source])
}

const FAR = 'word '.repeat(40)

test('notes with the words together come first, then those that are best by words and by meaning', () => {
  add('/v/Plumber.md', [`${FAR} The plumber came for the boiler`, 0.1])
  add('/v/Heating.md', ['It is cold in the kitchen', 0.9], ['Warm again', 0.8])
  add('/v/Diary.md', [`${FAR} boiler ${FAR}`, 0.2], ['The house is warm', 0.7])
  add('/v/Pipes.md', ['plumber plumber', 0.1])
  add('/v/Sea.md', ['Waves', 0.29])
  // This note has no embedding yet.
  add('/v/New.md')
  index.getDb().exec("UPDATE notes_fts SET content = 'boilers' WHERE path = '/v/New.md'")
  expect(search('plumber boiler')).toEqual([
    ['Plumber', 'fts'],
    ['Diary', 'both'],
    ['Heating', 'semantic'],
    ['Pipes', 'fts'],
    ['New', 'fts'],
  ])
  expect(search('plumber boiler', 1)).toEqual([['Plumber', 'fts']])
})

test('a filter finds the notes that pass it, however many better ones do not', () => {
  const DAY = 86_400_000
  for (let at = 0; at < 30; at++) add(`/v/Old ${at}.md`, ['boiler boiler', 0.99])
  add('/v/Words.md', [`${FAR} the boiler ${FAR}`, 0.1])
  add('/v/Meaning.md', ['Warm at last', 0.8])
  add('/v/Capture.md', ['boiler', 0.2])
  const set = index.getDb().prepare('UPDATE notes SET created = ?, modified = ?, quick_capture = ? WHERE title = ?')
  const now = Date.now()
  set.run(now - 90 * DAY, now - 2 * DAY, 0, 'Words')
  set.run(now - 3 * DAY, now - 3 * DAY, 0, 'Meaning')
  set.run(now - 40 * DAY, now - 40 * DAY, 1, 'Capture')
  const names = (filter: NoteFilter) => search('boiler', 5, undefined, filter).map(([name]) => name)
  expect([
    names({ dates: { field: 'modified', from: now - 7 * DAY } }),
    names({ dates: { field: 'created', from: now - 100 * DAY, before: now - 80 * DAY } }),
    names({ bucket: 'inbox' }),
    names({ bucket: 'active', idleAfterDays: 2 }),
    names({ bucket: 'idle', dates: { field: 'modified', before: 1 } }),
  ]).toEqual([['Words', 'Meaning'], ['Words'], ['Capture'], ['Words'], []])
})

test('a long note counts by its best chunk', () => {
  add('/v/Short.md', ['boiler', 0])
  const filler = Array.from({ length: 30 }, (): [string, number] => [FAR, 0])
  add('/v/Long.md', ...filler, [`The boiler ${FAR} in the cellar`, 0])
  const byWords = reader.searchContent('boiler cellar').map(({ title }) => title)
  expect([byWords, search('boiler cellar')]).toEqual([
    ['Short', 'Long'],
    [
      ['Long', 'fts'],
      ['Short', 'fts'],
    ],
  ])
})

test('what is found by meaning alone shows a typed word if it holds one', () => {
  add('/v/Near.md', ['My boiler', 0.9])
  const [first] = reader.hybridSearch({ query: 'boil', vector: vectorAt(1), byWords: [], limit: 1 })
  expect(first).toMatchObject({ path: '/v/Near.md', snippet: 'My **boiler**', source: 'both' })
})

test('the words of chunks are completed after an earlier version or damage, and follow a moved note', async () => {
  const db = index.getDb()
  add('/v/Old.md', ['boiler', 0])
  add('/v/Gone.md', ['boiler', 0])
  const chunkHits = (word: string) =>
    db.prepare('SELECT count(*) FROM note_chunks_fts WHERE note_chunks_fts MATCH ?').pluck().get(word)
  db.exec("INSERT INTO note_chunks_fts (note_chunks_fts) VALUES ('delete-all')")
  db.exec("INSERT INTO note_chunks_fts (rowid, title, text) VALUES (99, 'left', 'left')")
  const query: IndexReader['query'] = async (...search) => reader.query(...search)
  const options = { connection: db, reader: { query }, isCurrent: () => true }
  await completeChunkWords(options)
  expect([chunkHits('boiler'), chunkHits('left')]).toEqual([2, 0])

  db.unsafeMode(true)
  db.exec('UPDATE note_chunks_fts_data SET block = zeroblob(length(block)) WHERE id > 1000')
  db.unsafeMode(false)
  expect([await renewDamagedChunkWords(options), await renewDamagedChunkWords(options)]).toEqual([true, false])
  expect(chunkHits('boiler')).toBe(2)
  await index.moveNotePaths('/v/Old.md', '/v/Sub/Cellar.md')
  db.exec("DELETE FROM notes WHERE path = '/v/Gone.md'")
  expect([chunkHits('boiler'), chunkHits('cellar'), chunkHits('old')]).toEqual([1, 1, 0])
})
