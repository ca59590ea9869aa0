import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { openIndexDatabase } from '../../database/index.ts'
import { EmbeddingQueue } from './embedding-queue.ts'
import { openVectorStore } from './vector-store.ts'

test('notes are embedded once their model is there, and again only when they change', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const folder = tempFolder()
  const index = openIndexDatabase(':memory:')
  onTestFinished(() => {
    index.getDb().close()
    rmSync(folder, { recursive: true })
    vi.restoreAllMocks()
  })
  const store = openVectorStore(index.getDb())
  let ready = true
  const embedText = vi.fn(async (_text: string) => {
    if (!ready) throw new Error('Embedding process exited')
    return new Float32Array(384).fill(1)
  })
  const queue = new EmbeddingQueue({
    connection: index.getDb(),
    store,
    client: { embedText, isEmbeddingModelReady: () => ready, warmUpEmbeddings: async () => {} },
  })
  const save = (name: string, text: string) => {
    const path = join(folder, name)
    writeFileSync(path, text)
    index.upsertNote({ path, title: name, created: 1, modified: 1 })
    queue.queueEmbeddingJob(path)
    return path
  }
  const done = (count: number) =>
    vi.waitFor(() => expect(queue.getEmbeddingProgress()).toEqual({ done: count, total: count }))

  const path = save('a.md', 'one')
  for (const ignored of ['a.MD', '.yorv/inbox.md', 'a.txt']) queue.queueEmbeddingJob(join(folder, ignored))
  queue.queueEmbeddingJob(join(folder, 'drawing.md'), '  {"type": 1}')
  save('board.md', '[1]')
  await done(2)
  save('a.md', 'one')
  await done(3)
  expect(embedText.mock.calls).toEqual([['one']])
  expect(store.getNoteChunks(path)).toEqual([{ chunk_index: 0, chunk_text: 'one', heading: null }])

  // Saved while its text was with the model: what comes back is out of date.
  embedText.mockImplementationOnce(async () => {
    writeFileSync(path, 'three')
    return new Float32Array(384)
  })
  save('a.md', 'two')
  await done(4)
  expect(store.getNoteChunks(path)).toMatchObject([{ chunk_text: 'one' }])
  save('a.md', '')
  await done(5)
  expect(store.getNoteChunks(path)).toEqual([])

  embedText.mockImplementationOnce(async () => {
    ready = false
    throw new Error('Embedding process exited')
  })
  save('a.md', 'four')
  await vi.waitFor(() => expect(ready).toBe(false))
  await vi.waitFor(() => expect(queue.getEmbeddingQueueLength()).toBe(1))
  expect(queue.getEmbeddingProgress()).toEqual({ done: 5, total: 6 })
})
