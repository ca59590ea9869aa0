import { afterAll, expect, test, vi } from 'vitest'
import { openIndexDatabase } from '../database/index.ts'
import type { IndexEntry } from './index-notes.ts'
import { NoteIndexQueue } from './note-index-queue.ts'
import { createRowsLater } from './rows-later.ts'

const connection = openIndexDatabase(':memory:').getDb()
afterAll(() => void connection.close())

function startQueue(end = async (_found: string[]): Promise<void> => {}, isSlow = false) {
  const found: string[] = []
  const readAhead: string[] = []
  const queue = new NoteIndexQueue({
    connection,
    indexer: {
      async indexNotes(notes: readonly IndexEntry[]) {
        found.push(...notes.map(({ title }) => title))
        const end = performance.now() + (isSlow ? notes.length * 15 : 0)
        while (performance.now() < end);
        return { taken: notes.length, indexed: [] }
      },
      async storeSuggestions() {},
      rowsLater: createRowsLater(connection),
    },
    tagger: { suggestTags: async () => [] },
    readAhead: {
      async read(paths) {
        readAhead.push(...paths)
        return new Map()
      },
      rest: async () => {},
    },
    checkpoints: {
      wrote: async () => {},
      end: () => end(found),
    },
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

test('the word index is merged again after a vault was closed while its notes were indexed', async () => {
  const automerge = connection.prepare("SELECT v FROM notes_fts_config WHERE k = 'automerge'").pluck()
  const { queue } = startQueue()
  for (let at = 0; at < 5000; at++) queue.add(`/v/${at}.md`, `${at}`)
  await vi.waitFor(() => expect(automerge.get()).toBe(0), { interval: 1 })
  await queue.forgetAll()
  await vi.waitFor(() => expect(automerge.get()).toBe(16))
})

test.each([
  ['many notes', 2000, false],
  ['a few notes on a slow disk', 60, true],
])('of %s, a worker reads all but the first ones ahead, each of them once', async (_, count, isSlow) => {
  const { queue, found, readAhead } = startQueue(undefined, isSlow)
  for (let at = 0; at < count; at++) queue.add(`/v/${at}.md`, `${at}`)
  await queue.untilDone()
  expect(found).toHaveLength(count)
  expect(new Set(readAhead).size).toBe(readAhead.length)
  expect(readAhead.length).toBeGreaterThan(count / 3)
})
