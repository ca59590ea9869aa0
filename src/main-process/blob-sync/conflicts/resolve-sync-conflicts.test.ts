import { utimesSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createMemoryVault } from '../run/fixtures/memory-vault.ts'
import { createSyncDevice } from '../run/fixtures/sync-device.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { conflictStore } from './index.ts'

let cloud: ReturnType<typeof createMemoryVault>
let a: ReturnType<typeof createSyncDevice>
let b: ReturnType<typeof createSyncDevice>

beforeEach(() => {
  cloud = createMemoryVault()
  a = createSyncDevice(cloud.client, tempFolder(), tempFolder())
  b = createSyncDevice(cloud.client, tempFolder(), tempFolder())
})

const contents = (device: typeof a) =>
  Object.fromEntries(
    device.files().map((path) => [path.replace(/\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d/, 'TIME'), device.read(path)]),
  )

/** Gives both devices the old file and lets both change it. A uploads its change first. */
async function changeOnBoth(path: string, old: string | Buffer, ofA: string | Buffer, ofB: string | Buffer) {
  a.write(path, old)
  await a.sync()
  await b.sync()
  a.write(path, ofA)
  await a.sync()
  b.write(path, ofB)
}

const NOTE = '# Garden\n\nBeans in May.\n\nWater daily.\n'

test('changes of different lines are merged, and the merged note is uploaded by the same run', async () => {
  await changeOnBoth('/a.md', NOTE, NOTE.replace('May', 'June'), NOTE.replace('daily', 'weekly'))
  expect((await b.sync()).autoMerged).toEqual(['/a.md'])
  await a.sync()
  const merged = { '/a.md': NOTE.replace('May', 'June').replace('daily', 'weekly') }
  expect([contents(a), contents(b)]).toEqual([merged, merged])
})

test('a board that both devices change is merged card by card', async () => {
  const board = (...texts: string[]) => {
    const nodes = texts.map((text, at) => ({ id: `${at}`, type: 'text', x: 0, y: 0, width: 200, height: 100, text }))
    return JSON.stringify({ type: 'yorv-brainstorm', version: 1, nodes, edges: [] })
  }
  await changeOnBoth('/a.brain', board('one', 'two'), board('first', 'two'), board('one', 'second'))
  expect((await b.sync()).autoMerged).toEqual(['/a.brain'])
  await a.sync()
  for (const device of [a, b]) {
    expect(device.files()).toEqual(['/a.brain'])
    const { nodes } = JSON.parse(device.read('/a.brain')!) as { nodes: { text: string }[] }
    expect(nodes.map(({ text }) => text)).toEqual(['first', 'second'])
  }
})

test('of one line the cloud keeps its version, and the other one is a file on both devices', async () => {
  // With only two files, a single deletion would already need the user's decision, so the vault gets more.
  const others = { '/b.md': 'b', '/c.md': 'c' }
  for (const [path, text] of Object.entries(others)) a.write(path, text)
  await changeOnBoth('/a.md', NOTE, NOTE.replace('May', 'June'), NOTE.replace('May', 'July'))
  const { conflictsResolved } = await b.sync()
  expect(conflictsResolved).toMatchObject([{ originalPath: '/a.md', originalKept: 'remote', fileKind: 'text' }])
  await a.sync()
  const both = {
    ...others,
    '/a.md': NOTE.replace('May', 'June'),
    '/a (sync conflict TIME).md': NOTE.replace('May', 'July'),
  }
  expect([contents(a), contents(b)]).toEqual([both, both])

  const binding = { localVaultPath: b.vaultDir, remoteVaultId: 'cloud' }
  const files = createRootFileAccess(b.vaultDir)
  const [conflict] = await conflictStore.listReviewable(b.db, files, binding)
  const { versions } = await conflictStore.detail(b.db, files, binding, conflict!.id)
  await conflictStore.resolve(b.db, files, binding, conflict!.id, 'mine', versions)
  await b.sync()
  await a.sync()
  const chosen = { ...others, '/a.md': NOTE.replace('May', 'July') }
  expect([contents(a), contents(b)]).toEqual([chosen, chosen])
})

test('of files that are no text, the one that was changed last keeps the name', async () => {
  const bytes = (byte: number) => Buffer.from([byte, 0xff])
  await changeOnBoth('/a.png', bytes(1), bytes(2), bytes(3))
  const future = new Date(Date.now() + 60_000)
  utimesSync(join(b.vaultDir, 'a.png'), future, future)
  expect((await b.sync()).conflictsResolved).toMatchObject([{ originalKept: 'local', fileKind: 'binary' }])
  await a.sync()
  for (const device of [a, b]) {
    const copy = device.files().find((path) => path.startsWith('/a (sync conflict'))!
    expect([device.bytes('/a.png')[0], device.bytes(copy)[0]]).toEqual([3, 2])
  }
})

test('one change on both sides is no conflict, and a failure leaves it to the next run', async () => {
  await changeOnBoth('/a.md', 'old', 'new', 'new')
  expect(await b.sync()).toMatchObject({ conflictsResolved: [], autoMerged: [], push: { uploaded: [] } })
  expect(b.files()).toEqual(['/a.md'])

  a.write('/a.md', 'of A')
  await a.sync()
  b.write('/a.md', 'of B')
  const downloadBlob = () => Promise.reject(new Error('damaged'))
  const { pull } = await b.sync({ transport: { ...cloud.client, downloadBlob } })
  expect(pull.failed).toMatchObject([{ path: '/a.md' }])
  expect(contents(b)).toEqual({ '/a.md': 'of B' })
  await b.sync()
  expect(contents(b)).toEqual({ '/a.md': 'of A', '/a (sync conflict TIME).md': 'of B' })
})
