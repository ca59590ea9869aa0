import { expect, test, vi } from 'vitest'
import { openIndexDatabase } from '../database/index.ts'
import type { IndexEntry } from './index-notes.ts'
import { NoteIndexQueue } from './note-index-queue.ts'

test('a note that comes while the queue is about to rest is indexed', async () => {
  const found: string[] = []
  const connection = openIndexDatabase(':memory:').getDb()
  const queue = new NoteIndexQueue({
    connection,
    indexer: {
      async indexNotes(notes: readonly IndexEntry[]) {
        found.push(...notes.map(({ title }) => title))
        return { taken: notes.length, indexed: [] }
      },
      async storeSuggestions() {},
    },
    tagger: { suggestTags: async () => [] },
    readAhead: { read: async () => new Map(), rest: async () => {} },
    checkpoints: {
      wrote: async () => {},
      async end() {
        if (found.length === 1) queue.add('/v/late.md', 'late')
      },
    },
  })
  queue.add('/v/first.md', 'first')
  await vi.waitFor(() => expect(found).toEqual(['first', 'late']))
  connection.close()
})
