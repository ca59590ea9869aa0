import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { getTransactionScope, noteFileFailure, openIndexDatabase } from '../database/index.ts'
import { watchIndexFile } from './catch-up.ts'

test('a full disk is told once, and so is the room on it', async () => {
  const folder = tempFolder()
  const index = openIndexDatabase(join(folder, 'yorv.db'))
  const connection = index.getDb()
  const scope = getTransactionScope(connection)
  const told: boolean[] = []
  watchIndexFile({
    index,
    tell: ({ isFull }) => told.push(isFull),
    isWordIndexSound: () => Promise.resolve(true),
    renewDamagedChunkWords: () => Promise.resolve(false),
    retryMs: 10,
  })
  try {
    connection.pragma(`max_page_count = ${connection.pragma('page_count', { simple: true })}`)
    const write = () => scope.run("INSERT OR REPLACE INTO preferences VALUES ('a', ?)", ['x'.repeat(100_000)])
    const writes = await Promise.allSettled([
      write(),
      write(),
      scope.step(() => index.setPreference('b', 'x'.repeat(1e5))),
    ])
    expect(writes.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected'])
    expect(told).toEqual([true])
    await vi.waitFor(() => expect(told).toEqual([true, false]))
  } finally {
    connection.close()
    rmSync(folder, { recursive: true })
  }
})

test('damage that comes after the word index was made anew is looked for as well', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const file = join(tempFolder(), 'yorv.db')
  const index = openIndexDatabase(file)
  const tell = vi.fn()
  const isWordIndexSound = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true)
  watchIndexFile({ index, tell, isWordIndexSound, renewDamagedChunkWords: async () => false })
  const fail = () => noteFileFailure(index.getDb(), { code: 'SQLITE_CORRUPT' })
  fail()
  await vi.waitFor(() => expect(tell).toHaveBeenCalled())
  expect(existsSync(`${file}-suspect`)).toBe(false)
  fail()
  expect(existsSync(`${file}-suspect`)).toBe(true)
  index.getDb().close()
})
