import Database from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { getTransactionScope } from '../database/index.ts'
import { protectionReplacementIntents, recordProtectionReplacement, withRenameIntent } from './index.ts'

const vault = tempFolder()
let db: ReturnType<typeof getTransactionScope>

beforeEach(async () => {
  db = getTransactionScope(new Database(':memory:'))
  await db.execute(`
    CREATE TABLE preferences (key TEXT PRIMARY KEY, value TEXT);
    CREATE TABLE sync_state (file_path TEXT, vault_id TEXT, blob_id TEXT, local_hash TEXT);
    INSERT INTO sync_state VALUES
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
  const onto = withRenameIntent(db, rename('Plans/a.md', 'Plans 2/b.md'), async () => {})
  await expect(onto).rejects.toThrow('Cannot preserve sync identity because /Plans 2/b.md is already tracked.')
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
