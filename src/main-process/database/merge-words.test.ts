import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { eraseDeletedWords, shortenLog, wantWordsErased } from './erase-words.ts'
import { mergeWordIndex } from './merge-words.ts'
import { openConnection } from './open-connection.ts'

afterEach(() => void vi.restoreAllMocks())

test('an index whose merging an earlier version has put off is merged again', () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const file = join(tempFolder(), 'yorv.db')
  let connection = openConnection(file)
  connection.exec("INSERT INTO notes_fts (notes_fts, rank) VALUES ('automerge', 0)")
  connection.close()
  connection = openConnection(file)
  const insert = connection.prepare("INSERT INTO notes_fts (path, title, content) VALUES (?, 'title', ?)")
  for (let at = 0; at < 200; at++) insert.run(`/v/${at}.md`, `garden only${at}`)
  const countPieces = connection.prepare<[], number>('SELECT count(DISTINCT segid) FROM notes_fts_idx').pluck()
  expect(countPieces.get()).toBeLessThan(50)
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
  const erasing = mergeWordIndex(connection, 'notes_fts')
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
