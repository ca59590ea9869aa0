import { beforeEach, expect, test } from 'vitest'
import { getTransactionScope } from '../../database/index.ts'
import { openConnection } from '../../database/open-connection.ts'
import { deletionDecisionStore as store } from './deletion-decisions.ts'

const binding = { localVaultPath: '/vault', remoteVaultId: 'cloud' }
const evidence = {
  logicalPath: '/a.md',
  expectedLocalExists: true,
  expectedLocalHash: 'hash',
  remoteBlobId: 'blob',
  remoteVersion: 1,
}
let db: ReturnType<typeof getTransactionScope>

beforeEach(() => {
  db = getTransactionScope(openConnection(':memory:'))
})

test('a choice holds while the evidence stays, and is asked for again when it changes', async () => {
  await store.persistPending(db, binding, 'cloud-to-local', [evidence], 1)
  const choose = () =>
    store.requestResolution(db, binding, 'cloud-to-local', 'apply-deletion-locally', ['a.md', '/b.md'], 2)
  expect(await choose()).toBe(1)
  expect(await choose()).toBe(0)

  await store.persistPending(db, binding, 'cloud-to-local', [evidence], 3)
  expect(await store.listRows(db, binding)).toMatchObject([
    { ...evidence, status: 'resolution_requested', resolutionAction: 'apply-deletion-locally', updatedAt: 2 },
  ])
  await store.persistPending(db, binding, 'cloud-to-local', [{ ...evidence, remoteVersion: 2 }], 4)
  expect(await store.listRows(db, binding)).toMatchObject([
    { status: 'pending', resolutionAction: null, remoteVersion: 2, createdAt: 1, updatedAt: 4 },
  ])
  await store.complete(db, binding, 'cloud-to-local', ['\\a.md'])
  expect(await store.listRows(db, binding)).toEqual([])
})

test.each([
  ['../a.md', 'Invalid sync deletion decision path'],
  [{ ...evidence, expectedLocalExists: false }, 'must include a hash exactly when'],
  [{ ...evidence, remoteBlobId: null }, 'Invalid sync deletion evidence'],
])('%j is refused before anything is stored', async (item, message) => {
  await expect(store.persistPending(db, binding, 'cloud-to-local', ['/b.md', item])).rejects.toThrow(message)
  expect(await store.listRows(db, binding)).toEqual([])
})
