import { existsSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { type IndexDatabase, openIndexDatabase, suspectDamage } from './index.ts'

let folder: string
let file: string
let index: IndexDatabase
const open = () => (index = openIndexDatabase(file))

beforeEach(() => {
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  folder = tempFolder()
  file = join(folder, 'yorv.db')
  open()
  index.setPreference('vaultPath', '/v')
  for (let note = 0; note < 300; note++)
    index.upsertNote({ path: `/v/${note}.md`, title: 'a', created: 1, modified: 1 })
  index.getDb().close()
})
afterEach(() => {
  index.getDb().close()
  vi.restoreAllMocks()
})

/** Bytes in the middle of the file, where only the notes' rows lie. */
function scribble() {
  const bytes = readFileSync(file)
  const row = bytes.lastIndexOf('/v/150.md')
  bytes.fill(0xff, row - (row % 4096), row - (row % 4096) + 4096)
  writeFileSync(file, bytes)
}

test.each([
  ['no database at all', () => writeFileSync(file, 'x'.repeat(10_000)), null],
  ['cut off', () => truncateSync(file, 8192), null],
  ['found damaged while it was used', () => (scribble(), suspectDamage(file)), '/v'],
])('a damaged file is kept, and a new one begins: %s', (_case, damage, vaultPath) => {
  damage()
  const damaged = readFileSync(file)
  open()
  expect(readFileSync(index.damagedFile!).equals(damaged)).toBe(true)
  expect([index.getNotesCount(), index.getPreference('vaultPath')]).toEqual([0, vaultPath])
  index.getDb().close()
  open()
  expect(index.damagedFile).toBeNull()
})

test('a sound file that was suspected stays', () => {
  suspectDamage(file)
  open()
  expect([index.damagedFile, index.getNotesCount()]).toEqual([null, 300])
  expect(readdirSync(folder).filter((name) => !name.startsWith('yorv.db'))).toEqual([])
  expect(existsSync(`${file}-suspect`)).toBe(false)
})
