import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { openIndexDatabase } from '../../database/index.ts'
import { createIndexReader } from '../reader/index-reader.ts'
import { createBackfill } from './backfill.ts'
import { openVectorStore } from './vector-store.ts'

const chunk = { chunkIndex: 0, chunkText: 'text', heading: null, charOffset: 0, embeddingHash: '' }

test('notes are embedded that never were, that changed before the end, or that lost a half', async () => {
  const file = join(tempFolder(), 'yorv.db')
  const index = openIndexDatabase(file)
  const db = index.getDb()
  onTestFinished(() => void db.close())
  const store = openVectorStore(db)
  for (const [at, name] of ['new', 'changed', 'halved', 'whole', 'elsewhere', 'picture', 'too large'].entries()) {
    const path = `/v/${name}.${name === 'picture' ? 'png' : 'md'}`
    index.upsertNote({ path, title: name, created: 1, modified: at })
    if (/changed|halved|whole/.test(name)) store.storeNoteEmbeddings(path, [chunk], [new Float32Array(384).fill(1)])
  }
  for (const name of ['new', 'changed']) store.setChunksOutdated(`/v/${name}.md`)
  db.exec("UPDATE notes SET indexed_modified = 1 WHERE title <> 'too large'")
  // A program without the vector extension leaves notes in this state.
  db.exec(`DELETE FROM vec_chunks WHERE chunk_id = (SELECT id FROM note_chunks WHERE note_path = '/v/halved.md');
    INSERT INTO vec_chunks (chunk_id, embedding) SELECT 99, embedding FROM vec_chunks LIMIT 1`)

  const queued: [path: string, modified: number][] = []
  const backfill = createBackfill({
    connection: db,
    store,
    queue: { queueEmbeddingJob: (path, modified) => void queued.push([path, modified]) },
    reader: createIndexReader(file),
  })
  let isWatched = true
  await backfill.backfillEmbeddings(
    (path) => !path.includes('elsewhere'),
    () => isWatched,
  )
  expect(queued).toEqual([
    ['/v/changed.md', 1],
    ['/v/halved.md', 2],
    ['/v/new.md', 0],
  ])
  const counts = 'SELECT (SELECT count(*) FROM note_chunks), (SELECT count(*) FROM vec_chunks)'
  expect([backfill.isBackfillDone(), db.prepare(counts).raw().get()]).toEqual([true, [2, 2]])
  isWatched = false
  expect(backfill.isBackfillDone()).toBe(false)
})
