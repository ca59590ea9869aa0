import { statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { shortenLog } from './erase-words.ts'
import { catchUpMerging, mergeWordIndex, putOffMerging } from './merge-words.ts'
import { openConnection } from './open-connection.ts'
import type { Connection } from './types.ts'

afterEach(() => void vi.restoreAllMocks())

const countPieces = (connection: Connection) =>
  connection.prepare('SELECT count(DISTINCT segid) FROM notes_fts_idx').pluck().get() as number

test('merging that was put off until the program ended is made up for, and no word is lost', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const file = join(tempFolder(), 'yorv.db')
  let connection = openConnection(file)
  const addNotes = (from: number, to: number) => {
    const insert = connection.prepare("INSERT INTO notes_fts (path, title, content) VALUES (?, 'title', ?)")
    const texts = Array.from({ length: 400 }, (_, at) => `word${at}`).join(' ')
    for (let at = from; at < to; at++) insert.run(`/v/${at}.md`, `${texts} only${at}`)
  }
  await putOffMerging(connection)
  addNotes(0, 200)
  expect(countPieces(connection)).toBe(200)
  connection.close()

  connection = openConnection(file)
  addNotes(200, 300)
  expect(countPieces(connection)).toBeLessThan(200)
  // The user may go on writing, and a turn of 300 pages holds up a save for long.
  const turns: number[] = []
  await catchUpMerging(connection, async (pages) => void turns.push(pages))
  expect(Math.max(...turns)).toBeLessThan(100)
  expect(countPieces(connection)).toBeLessThan(20)
  const find = connection.prepare('SELECT path FROM notes_fts WHERE notes_fts MATCH ?').pluck()
  expect([find.all('only7'), find.all('only299'), find.all('word1').length]).toEqual([['/v/7.md'], ['/v/299.md'], 300])

  await putOffMerging(connection)
  addNotes(300, 950)
  expect(countPieces(connection)).toBeGreaterThan(600)
  for (let group = 0; group < 20; group++) await putOffMerging(connection)
  expect(countPieces(connection)).toBeLessThan(600)
  connection.close()
})

test('the log of a large change keeps its size while notes are saved, since shortening it would hold them up', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const file = join(tempFolder(), 'yorv.db')
  const connection = openConnection(file)
  const size = () => statSync(`${file}-wal`).size
  const save = connection.prepare('INSERT OR REPLACE INTO preferences (key, value) VALUES (?, hex(randomblob(?)))')
  save.run('large', 20_000_000)
  const large = size()
  for (let at = 0; at < 3; at++) save.run('small', 10)
  expect(size()).toBeGreaterThanOrEqual(large)
  await shortenLog(connection)
  expect(size()).toBeLessThan(large / 10)
  connection.close()
})

test('deleted words are erased although notes are saved meanwhile', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const connection = openConnection(join(tempFolder(), 'yorv.db'))
  const insert = connection.prepare("INSERT INTO notes_fts (path, title, content) VALUES (?, 'title', ?)")
  const text = (word: string, length: number) => Array.from({ length }, (_, at) => `${word}${at}`).join(' ')
  // Pieces that were merged before stand apart from new ones.
  for (const length of [1, 100_000]) insert.run('/v/other.md', text('voyage', length))
  connection.exec("INSERT INTO notes_fts (notes_fts) VALUES ('optimize')")
  insert.run('/v/secret.md', text('xylophone', 100))
  connection.exec("DELETE FROM notes_fts WHERE path = '/v/secret.md'")
  const erasing = mergeWordIndex(connection, 'notes_fts', { isWhole: true })
  await new Promise(setImmediate)
  for (let at = 0; at < 10; at++) insert.run(`/v/${at}.md`, 'saved')
  await erasing
  const blocks = connection.prepare('SELECT block FROM notes_fts_data').pluck().all() as Buffer[]
  expect(blocks.filter((block) => block.includes('ylophone')).length).toBe(0)
  connection.close()
})
