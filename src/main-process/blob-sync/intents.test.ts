import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { getTransactionScope } from '../database/index.ts'
import { openConnection } from '../database/open-connection.ts'
import { migrateMovedSyncIdentities } from './ground/index.ts'
import { protectionReplacementIntents, recordProtectionReplacement, withRenameIntent } from './index.ts'
import { parseRenameIntents, SyncRenameIntentCorruptionError } from './rename-intent.ts'

const vault = tempFolder()
let db: ReturnType<typeof getTransactionScope>

beforeEach(async () => {
  db = getTransactionScope(openConnection(':memory:'))
  await db.execute(`
    INSERT INTO sync_state (file_path, vault_id, blob_id, local_hash) VALUES
      ('/Plans/a.md', 'cloud', 'blob a', 'hash a'), ('/Plans 2/b.md', 'cloud', 'blob b', 'hash b');`)
  await db.run("INSERT INTO preferences VALUES ('sync.vault_connections', ?)", [JSON.stringify({ [vault]: 'cloud' })])
})

async function stored() {
  const [row] = await db.query("SELECT value FROM preferences WHERE key = 'sync.renameIntents.cloud'")
  return row ? JSON.parse(row.value as string) : null
}
const rename = (from: string, to: string) => ({
  vault,
  from: `${vault}/${from}`,
  to: `${vault}/${to}`,
  isFolder: async () => true,
})

test('a rename of synced files is noted before it happens and kept once it has', async () => {
  let before: unknown
  await withRenameIntent(db, rename('Plans', 'Old'), async () => {
    before = await stored()
  })
  const intent = {
    id: expect.any(String),
    createdAt: expect.any(Number),
    source: 'app',
    kind: 'folder',
    oldRoot: '/Plans',
    newRoot: '/Old',
    pairs: [{ oldPath: '/Plans/a.md', newPath: '/Old/a.md', blobId: 'blob a', localHash: 'hash a' }],
  }
  expect(before).toEqual([{ ...intent, status: 'prepared' }])
  expect(await stored()).toEqual([{ ...intent, status: 'applied' }])
})

test('a failed rename leaves no note, and one onto a tracked file is refused', async () => {
  const failing = withRenameIntent(db, rename('Plans', 'Old'), () => Promise.reject(new Error('disk')))
  await expect(failing).rejects.toThrow('disk')
  expect(await stored()).toEqual([])
  const onto = () => withRenameIntent(db, rename('Plans/a.md', 'Plans 2/b.md'), async () => {})
  mkdirSync(`${vault}/Plans 2`, { recursive: true })
  writeFileSync(`${vault}/Plans 2/b.md`, '')
  await expect(onto()).rejects.toThrow('Cannot preserve sync identity because /Plans 2/b.md is already tracked.')
  rmSync(`${vault}/Plans 2`, { recursive: true })
  await onto()
  expect(await stored()).toEqual([])
})

test('files renamed several times before a run keep their blobs', async () => {
  await withRenameIntent(db, rename('Plans', 'Old'), async () => {})
  await withRenameIntent(db, rename('Plans 2', 'Plans'), async () => {})
  await withRenameIntent(db, rename('Old', 'Older'), async () => {})
  const local = new Map([
    ['/Older/a.md', 'edited'],
    ['/Plans/b.md', 'edited too'],
  ])
  const { ambiguousDeletePaths, folderRenameByPath } = await migrateMovedSyncIdentities(db, 'cloud', local, () => false)
  expect([...ambiguousDeletePaths]).toEqual([])
  expect(folderRenameByPath.get('/Older/a.md')).toMatchObject({ oldRoot: '/Old', newRoot: '/Older' })
  expect(await db.query('SELECT file_path, blob_id, sync_status FROM sync_state ORDER BY blob_id')).toEqual([
    { file_path: '/Older/a.md', blob_id: 'blob a', sync_status: 'pending_upload' },
    { file_path: '/Plans/b.md', blob_id: 'blob b', sync_status: 'pending_upload' },
  ])
  expect(await stored()).toEqual([])
})

test('a file that takes the place of one that was renamed again and deleted keeps its own blob', async () => {
  await withRenameIntent(db, rename('Plans/a.md', 'c.md'), async () => {})
  await withRenameIntent(db, rename('c.md', 'd.md'), async () => {})
  await withRenameIntent(db, rename('Plans 2/b.md', 'c.md'), async () => {})
  const { migrated } = await migrateMovedSyncIdentities(db, 'cloud', new Map([['/c.md', 'edited']]), () => false)
  expect(migrated).toMatchObject([{ newPath: '/c.md', blobId: 'blob b' }])
})

test('a file that is renamed again while its folder is being read keeps its blob', async () => {
  await withRenameIntent(db, rename('Plans/a.md', 'c.md'), async () => {})
  await withRenameIntent(db, rename('c.md', 'd.md'), async () => {})
  for (const path of ['/c.md', '/d.md'])
    await migrateMovedSyncIdentities(db, 'cloud', new Map([[path, `edited as ${path}`]]), () => false)
  expect(await db.query("SELECT file_path FROM sync_state WHERE blob_id = 'blob a'")).toEqual([{ file_path: '/d.md' }])
})

test('the rename of a file that was deleted since is forgotten with it', async () => {
  await withRenameIntent(db, rename('Plans', 'Old'), async () => {})
  const local = new Map([['/Plans 2/b.md', 'hash b']])
  await migrateMovedSyncIdentities(db, 'cloud', local, () => false)
  expect(await stored()).toHaveLength(1)
  await db.run("DELETE FROM sync_state WHERE blob_id = 'blob a'")
  await migrateMovedSyncIdentities(db, 'cloud', local, () => false)
  expect(await stored()).toEqual([])
})

test('files moved by another program are found by their content, unless there are several', async () => {
  await db.run("INSERT INTO sync_state (file_path, vault_id, blob_id, local_hash) VALUES ('/c.md', 'cloud', 'c', 'c')")
  await db.run("INSERT INTO sync_state (file_path, vault_id, blob_id, local_hash) VALUES ('/d.md', 'cloud', 'd', 'c')")
  const local = new Map([
    ['/x.md', 'hash a'],
    ['/y.md', 'c'],
    ['/Plans 2/b.md', 'hash b'],
  ])
  const { migrated, ambiguousDeletePaths } = await migrateMovedSyncIdentities(db, 'cloud', local, () => false)
  expect(migrated).toEqual([{ oldPath: '/Plans/a.md', newPath: '/x.md', blobId: 'blob a', localHash: 'hash a' }])
  expect([...ambiguousDeletePaths]).toEqual(['/c.md', '/d.md'])
})

const PAIR = { oldPath: '/A/x', newPath: '/B/x', blobId: 'x', localHash: 'x' }
const INTENT = { id: 'i', createdAt: 1, source: 'app', status: 'applied' }
const SECOND = { oldPath: '/A/y', newPath: '/B/y', blobId: 'y', localHash: 'y' }

test.each([
  ['of an earlier version', [{ ...INTENT, pairs: [PAIR, SECOND] }], { kind: 'folder', oldRoot: '/A', newRoot: '/B' }],
  ['of a single file', [{ ...INTENT, pairs: [PAIR] }], { kind: 'file', oldRoot: '/A/x', newRoot: '/B/x' }],
  ['without a common folder', [{ ...INTENT, pairs: [PAIR, { ...SECOND, oldPath: '/y' }] }], null],
  ['with a path elsewhere', [{ ...INTENT, kind: 'folder', oldRoot: '/A', newRoot: '/C', pairs: [PAIR] }], null],
  ['without files', [{ ...INTENT, pairs: [] }], null],
  ['that is no list', {}, null],
])('a stored rename %s', (_what, given, expected) => {
  const read = () => parseRenameIntents(JSON.stringify(given))
  if (expected) expect(read()).toMatchObject([expected])
  else expect(read).toThrow(SyncRenameIntentCorruptionError)
})

test('files replaced by protection are remembered by their path in the vault', async () => {
  const replacement = { createdPaths: [`${vault}/a.md.yorv-lock`], deletedPaths: [`${vault}/a.md`, `${vault}/a.md`] }
  await recordProtectionReplacement(() => db, vault, replacement)
  await recordProtectionReplacement(() => db, vault, { createdPaths: [], deletedPaths: [`${vault}/b.md`] })
  expect(await protectionReplacementIntents.list(db, 'cloud')).toEqual([
    {
      id: expect.any(String),
      createdAt: expect.any(Number),
      createdPaths: ['/a.md.yorv-lock'],
      deletedPaths: ['/a.md'],
    },
  ])
})
