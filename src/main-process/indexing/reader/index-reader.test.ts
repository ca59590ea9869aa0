import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { type IndexDatabase, openIndexDatabase } from '../../database/index.ts'
import { openVectorStore, type VectorStore } from '../embeddings/vector-store.ts'
import { createTagSuggester } from '../tag-suggestions.ts'
import { createIndexReader, type IndexReader } from './index-reader.ts'

let folder: string
let index: IndexDatabase
let store: VectorStore
let reader: IndexReader

const toward = (...direction: number[]) => {
  const vector = new Float32Array(384)
  vector.set(direction)
  return vector
}
const chunk = (chunkIndex: number, chunkText = 'text') => ({
  chunkIndex,
  chunkText,
  heading: null,
  charOffset: 0,
  embeddingHash: `${chunkIndex}`,
})
const vectorCount = () => index.getDb().prepare('SELECT count(*) FROM vec_chunks').pluck().get()

beforeAll(() => {
  folder = tempFolder()
  index = openIndexDatabase(join(folder, 'yorv.db'))
  store = openVectorStore(index.getDb())
  reader = createIndexReader(join(folder, 'yorv.db'))
  const notes: [path: string, ...vectors: Float32Array[]][] = [
    ['/v/Projects/a.md', toward(1, 0.1), toward(1, 0.3)],
    ['/v/Projects Archive/b.md', toward(1, 0.2)],
    ['/v/c.md', toward(0, 1)],
  ]
  for (const [path, ...vectors] of notes) {
    index.upsertNote({ path, title: path.slice(-4, -3), created: 1, modified: 2 })
    store.storeNoteEmbeddings(
      path,
      vectors.map((_, at) => chunk(at, 'x'.repeat(250))),
      vectors,
    )
    index
      .getDb()
      .prepare('INSERT INTO notes_fts VALUES (?, ?, ?)')
      .run(path, '', path.includes('b.md') ? 'garden house' : 'garden')
  }
})
afterAll(async () => {
  await reader.close()
  index.getDb().close()
})

test('the nearest notes come once each, from the folder alone', async () => {
  const near = async (limit: number, inFolder?: string) =>
    (await reader.findSimilar(toward(1), limit, { folder: inFolder })).map(({ notePath }) => notePath)
  expect(await near(4)).toEqual(['/v/Projects/a.md', '/v/Projects Archive/b.md', '/v/c.md'])
  expect(await near(2)).toEqual(['/v/Projects/a.md', '/v/Projects Archive/b.md'])
  expect(await near(2, '/v/Projects')).toEqual(['/v/Projects/a.md'])
  expect(await reader.findSimilar(toward(0, 5), 1)).toEqual([
    { chunkId: 4, notePath: '/v/c.md', title: 'c', chunkText: 'x'.repeat(250), similarity: 1, modified: 2 },
  ])
  expect(await near(100_000, '/v/Projects')).toHaveLength(1)
})

test('mentions of a note are found in the texts of the others, and not in links', async () => {
  const add = index.getDb().prepare('INSERT INTO notes_fts VALUES (?, ?, ?)')
  add.run('/v/big plan.md', 'big plan', 'the big plan')
  add.run('/v/d.md', 'd', 'one\nSee [[Big Plan]] and the big plan, `Big plan` or bigger plans')
  add.run('/v/e.md', 'e', 'a plan so big')
  add.run('/v/f.excalidraw.md', 'f', 'the big plan')
  add.run('/v/خطة.md', '', 'الخطة خطة')
  const find = async (noteName: string, limit = 9) => {
    const found: unknown[] = []
    // On a busy machine the search takes several calls.
    for (let after: number | null = 0; after !== null;) {
      const search = { notePath: `/v/${noteName}`, noteName, after, limit: limit - found.length }
      const { mentions, next } = await reader.findMentions(search)
      found.push(...mentions.map((mention) => [mention.source_path, mention.line_number]))
      after = next
    }
    return found
  }
  const place = ['/v/d.md', 2]
  expect([await find('big plan.md'), await find('big plan.md', 1), await find('!?.md')]).toEqual([
    [place, place],
    [place],
    [],
  ])
  expect(await find('الخطة.md')).toHaveLength(1)
})

test('it reads only, and a failed query harms nobody', async () => {
  await expect(reader.query('DELETE FROM notes')).rejects.toThrow()
  expect(await reader.query('SELECT count(*) AS count FROM notes WHERE path <> ?', [''])).toEqual([{ count: 3 }])
})

test('no vector outlives its note', () => {
  const db = index.getDb()
  db.prepare('DELETE FROM notes WHERE path = ?').run('/v/c.md')
  expect(vectorCount()).toBe(3)
  store.storeNoteEmbeddings('/v/unknown.md', [chunk(0)], [toward(1)])
  expect(vectorCount()).toBe(3)

  // An earlier version, or one without the vector extension, may have left these vectors.
  db.exec('DROP TRIGGER remove_vector; DELETE FROM note_chunks')
  openVectorStore(db)
  expect(vectorCount()).toBe(0)
})

test('tags are suggested from the words of the vault', async () => {
  const paths = ['Garden.md', 'Park.md', 'gone.md'].map((name) => join(folder, name))
  const insert = index.getDb().prepare('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)')
  for (const path of paths.slice(0, 2)) insert.run(path, 'Garden', '# Roses and compost')
  const tagger = createTagSuggester(join(folder, 'yorv.db'))
  const suggested = await tagger.suggestTags(paths.map((path) => ({ path, title: 'Garden' })))
  await tagger.close?.()
  const found = suggested.filter(({ tags }) => tags.some(({ tag }) => tag === 'compost')).map(({ path }) => path)
  expect(found).toEqual(paths.slice(0, 2))
})
