import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createCallbackDb, getTransactionScope, type IndexDatabase, openIndexDatabase } from '../database/index.ts'
import { createLockedFileApi } from '../vault/files/index.ts'
import { renameInVault } from './rename.ts'
import { finishRenames } from './unfinished-renames.ts'

let vault: string
let index: IndexDatabase
const at = (name: string) => join(vault, name)
const files = createLockedFileApi()

beforeEach(() => {
  vault = tempFolder()
  index = openIndexDatabase(':memory:')
  mkdirSync(at('Old'))
  writeFileSync(at('Old/a.md'), 'text')
  index.upsertNote({ path: at('Old/a.md'), title: 'a', created: 1, modified: 1, lifecycle_override: 'idle' })
})
afterEach(() => {
  index.getDb().close()
})

function rename(from: string, to: string, changes: Partial<IndexDatabase> = {}) {
  const context = {
    pendingRenames: new Set<string>(),
    index: { ...index, ...changes },
    protection: { moveProtectedKeys() {} },
    renameConnected: async () => false,
    getDb: () => createCallbackDb(getTransactionScope(index.getDb())),
    getVaultPath: () => vault,
    getSetting: (_key: string, fallback: unknown) => fallback,
  }
  return renameInVault(context as unknown as Parameters<typeof renameInVault>[0], files, at(from), at(to))
}

const statuses = () => index.getDb().prepare('SELECT path, lifecycle_override FROM notes').raw().all()
const unfinished = () =>
  index.getDb().prepare("SELECT count(*) FROM preferences WHERE key LIKE 'unfinished%'").pluck().get()

test.each([
  ['the files had moved', () => {}, 'New/a.md', 0],
  ['the files had not moved', () => renameSync(at('New'), at('Old')), 'Old/a.md', 0],
  ['the old name was taken again', () => mkdirSync(at('Old')), 'New/a.md', 0],
  ['the disk is away', () => renameSync(at('New'), at('Elsewhere')), 'Old/a.md', 1],
])(
  'a rename that the end of the program cut short is finished at the next start: %s',
  async (_case, meanwhile, path, left) => {
    await new Promise<void>((cut) => {
      const moveNotePaths = () => (cut(), new Promise<void>(() => {}))
      void rename('Old', 'New', { moveNotePaths })
    })
    meanwhile()
    await finishRenames(index)
    expect([statuses(), unfinished()]).toEqual([[[at(path), 'idle']], left])
  },
)

test('a rename leaves no mark, and a name that would hide a file is refused', async () => {
  for (const name of ['.NET notes', 'node_modules']) await expect(rename('Old', name)).rejects.toThrow('hide')
  expect(existsSync(at('Old/a.md'))).toBe(true)
  await rename('Old', 'New')
  expect([statuses(), unfinished()]).toEqual([[[at('New/a.md'), 'idle']], 0])
})
