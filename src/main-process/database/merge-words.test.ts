import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { catchUpMerging, putOffMerging } from './merge-words.ts'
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
  putOffMerging(connection)
  addNotes(0, 200)
  expect(countPieces(connection)).toBe(200)
  connection.close()

  connection = openConnection(file)
  addNotes(200, 300)
  expect(countPieces(connection)).toBeLessThan(200)
  await catchUpMerging(connection)
  expect(countPieces(connection)).toBeLessThan(20)
  const find = connection.prepare('SELECT path FROM notes_fts WHERE notes_fts MATCH ?').pluck()
  expect([find.all('only7'), find.all('only299'), find.all('word1').length]).toEqual([['/v/7.md'], ['/v/299.md'], 300])
  connection.close()
})
