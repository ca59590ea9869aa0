import { existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { openIndexDatabase, type IndexDatabase } from '../database/index.ts'
import { assertPageScript } from './page-statements.ts'
import { createVaultChoice } from './vault-choice.ts'

let folder: string
let index: IndexDatabase
let store: (page: null, path: unknown) => Promise<void>
let vault: ReturnType<typeof createVaultChoice>

beforeEach(() => {
  folder = tempFolder()
  index = openIndexDatabase(`${folder}/yorv.db`)
  vault = createVaultChoice(index)
  vault.registerChannels({
    channels: {
      handle: (name: string, handler: unknown) =>
        void (name.endsWith('store-vault-path') && (store = handler as typeof store)),
    },
    pages: { all: () => [], broadcast() {}, broadcastExcept() {} },
    indexing: { changeVault: (change) => change() },
    followers: [],
    sealBeforeLeaving: async () => {},
  })
})
afterEach(() => void index.getDb().close())

/** Runs a statement as a page does. */
function execute(sql: string) {
  assertPageScript(index.getDb(), sql)
  index.getDb().exec(sql)
}

test('a page reads and changes rows, and reaches no other file', () => {
  const file = `${folder}/other.db`
  for (const sql of [
    `ATTACH '${file}' AS other`,
    `/* SELECT */ aTTach '${file}' AS other`,
    `-- SELECT\n;;\uFEFF ATTACH '${file}' AS other`,
    `/* a */SELECT 1; ATTACH '${file}' AS other`,
    `DELETE FROM notes; /**/ VACUUM INTO '${file}'`,
    `VACUUM main INTO '${file}'`,
    'DETACH main',
    'PRAGMA writable_schema = ON',
    `PRAGMA temp_store_directory = '${folder}'`,
    'DROP TRIGGER keep_vault_path_INSERT',
    'CREATE TABLE other (a)',
    `SELECT load_extension('${file}')`,
    '',
  ])
    expect(() => execute(sql), sql).toThrow()
  expect(existsSync(file)).toBe(false)
  for (const sql of [
    '/* long read */ SELECT 1',
    ' insert into notes (path) VALUES (1);',
    'WITH a AS (SELECT 1) DELETE FROM notes',
  ])
    execute(sql)
})

test('the vault is chosen by its own call alone, and is never the whole disk', async () => {
  vault.setVaultPath('/v')
  for (const sql of [
    "INSERT OR REPLACE INTO preferences (key, value) VALUES ('vaultPath', '/')",
    "INSERT INTO preferences SELECT 'vaultPath', '/' WHERE true ON CONFLICT (key) DO UPDATE SET value = '/'",
    "UPDATE OR REPLACE preferences SET key = 'vaultPath'",
    "UPDATE preferences SET value = '/'",
    'DELETE FROM preferences',
  ])
    expect(() => execute(sql), sql).toThrow('not chosen by SQL')
  symlinkSync('/', `${folder}/link`)
  for (const path of ['/', `${homedir()}/..`, `${folder}/link`, 'notes', '', null])
    await expect((async () => store(null, path))(), String(path)).rejects.toThrow('more than notes')
  expect(index.getPreference('vaultPath')).toBe('/v')
  mkdirSync(`${folder}/notes`)
  await store(null, `${folder}/notes`)
  expect(index.getPreference('vaultPath')).toBe(`${folder}/notes`)
})

test('the vault is known while the index can’t be read, and stays the same if the index refuses another one', () => {
  vault.setVaultPath('/v')
  index.getDb().close()
  expect(() => vault.setVaultPath('/other')).toThrow('not open')
  expect(vault.getVaultPath()).toBe('/v')
})
