import { afterAll, expect, test, vi } from 'vitest'
import { openIndexDatabase } from '../database/index.ts'
import type { IndexEntry } from './index-notes.ts'
import { NoteIndexQueue } from './note-index-queue.ts'
import { createRowsLater } from './rows-later.ts'

const connection = openIndexDatabase(':memory:').getDb()
afterAll(() => void connection.close())

function startQueue(end = async (_found: string[]): Promise<void> => {}) {
  const found: string[] = []
  const readAhead: string[] = []
  const queue = new NoteIndexQueue({
    indexer: {
      async indexNotes(notes: readonly IndexEntry[]) {
        found.push(...notes.map(({ title }) => title))
        return { taken: notes.length, indexed: [] }
      },
      async storeSuggestions() {},
      rowsLater: createRowsLater(connection),
    },
    tagger: { suggestTags: async () => [] },
    readAhead: {
      async read(paths) {
        // A slow disk, which gives only some of them in time.
        const read = paths.slice(0, 150)
        readAhead.push(...read)
        return new Map(read.map((path) => [path, undefined]))
      },
      rest: () => end(found),
    },
    checkpoints: { wrote: async () => {}, end: async () => {} },
  })
  return { queue, found, readAhead }
}

test('a note that comes while the queue is about to rest is indexed', async () => {
  const { queue, found } = startQueue(async (found) => {
    if (found.length === 1) queue.add('/v/late.md', 'late')
  })
  queue.add('/v/first.md', 'first')
  await vi.waitFor(() => expect(found).toEqual(['first', 'late']))
})

test('what was just written is found long before the rest of a vault, and the windows hear of it', async () => {
  const { queue, found } = startQueue()
  const reported: number[] = []
  queue.setOnIndexingComplete(() => reported.push(found.indexOf('1500')))
  for (let at = 0; at < 2000; at++) queue.add(`/v/${at}.md`, `${at}`)
  await vi.waitFor(() => expect(found.length).toBeGreaterThan(0), { interval: 1 })
  queue.addWritten('/v/1500.md', '1500')
  await vi.waitFor(() => expect(queue.length).toBe(0), { timeout: 20_000 })
  expect(found.indexOf('1500')).toBeLessThan(1000)
  expect(reported[0]).toBe(found.indexOf('1500'))
  expect(new Set(found).size).toBe(found.length)
})

test('a worker reads the notes of a vault ahead, each of them once', async () => {
  const { queue, found, readAhead } = startQueue()
  for (let at = 0; at < 2000; at++) queue.add(`/v/${at}.md`, `${at}`)
  await queue.untilDone()
  expect(found).toHaveLength(2000)
  expect(new Set(readAhead).size).toBe(readAhead.length)
  expect(readAhead.length).toBe(2000)
})
