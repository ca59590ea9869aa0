import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { eraseDeletedWords, shortenLog, wantWordsErased } from './erase-words.ts'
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

test.each([
  ['of a few words', 3, false],
  ['of many words', 100_000, false],
  ['of a few words that an earlier version has merged', 3, true],
  ['of many words that an earlier version has merged', 100_000, true],
])('no word of a protected note stays in an index %s once a large folder has gone', async (_, length, isFromBefore) => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const file = join(tempFolder(), 'yorv.db')
  let connection = openConnection(file)
  const text = (word: string, count: number) => Array.from({ length: count }, (_, at) => `${word}${at}`).join(' ')
  const add = (path: string, content: string) =>
    connection.prepare("INSERT INTO notes_fts (path, title, content) VALUES (?, 'title', ?)").run(path, content)
  const remove = (path: string) => {
    connection.prepare('DELETE FROM notes_fts WHERE path = ?').run(path)
    wantWordsErased(connection)
  }
  // Each merge of a large piece with a small one adds a level, and these stay.
  add('/v/large.md', text('quagmire', 20_000))
  for (const path of ['/v/small.md', '/v/smaller.md', '/v/large.md']) {
    add('/v/small.md', 'small')
    remove(path)
    await eraseDeletedWords(connection)
  }
  add('/v/other.md', text('voyage', length))
  add('/v/secret.md', text('xylophone', length))
  remove('/v/secret.md')
  if (isFromBefore) {
    connection.exec(`
      INSERT INTO notes_fts (notes_fts) VALUES ('optimize');
      DELETE FROM preferences;
      INSERT INTO notes (path, title) VALUES ('/v/secret.md.yorv-lock', 'secret')`)
    connection.pragma('user_version = 27')
    connection.close()
    expect(readFileSync(file, 'latin1')).toContain('ylophon')
    connection = openConnection(file)
  }
  await eraseDeletedWords(connection)

  const bytes = [file, `${file}-wal`].map((name) => readFileSync(name, 'latin1')).join('')
  // The word index doesn't store letters that a word shares with the previous one.
  expect(['ylophon', 'uagmir', 'oyag'].filter((word) => bytes.includes(word))).toEqual(['oyag'])
  const find = connection.prepare('SELECT path FROM notes_fts WHERE notes_fts MATCH ?').pluck()
  expect([find.all('voyage2'), find.all('new OR xylophone0')]).toEqual([['/v/other.md'], []])
  connection.exec("INSERT INTO notes_fts (notes_fts, rank) VALUES ('integrity-check', 1)")
  connection.close()
})
