import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createLockedFileApi, inspectSyncRoot } from '#main/vault/files/index.ts'
import {
  ACCOUNT_GATE_SCHEMA,
  REGISTRY_JOURNAL_ID,
  isMovedRoot,
  sameSyncRoot,
  type SyncBinding,
} from '#shared/sync/binding/index.ts'
import { startFoundationHost } from '#tests/sync-engine/foundation-bridge.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createFoundationPlatform } from './create-platform.ts'

const platform = createFoundationPlatform()
let program: ReturnType<typeof startFoundationHost>
let vault: string

const load = () => vi.stubGlobal('window', { appBridge: program.load() })

beforeEach(() => {
  program = startFoundationHost(tempFolder())
  vault = tempFolder()
  load()
})
afterEach(async () => {
  vi.unstubAllGlobals()
  await program.host.stop['sync journals']()
})

const id = (number: number) => `a0000000-0000-4000-8000-${String(number).padStart(12, '0')}`

const bindingOf = (number: number, more: Partial<SyncBinding> = {}): SyncBinding => ({
  bindingId: id(number),
  accountId: 'account',
  serverOrigin: 'https://sync.example',
  rootId: id(100 + number),
  scope: { vaultId: id(200 + number), epoch: 1 },
  ...more,
})

test('a journal has one user at a time, and is free again when its page is left', async () => {
  const first = await platform.openDatabase(id(1))
  await expect(platform.openDatabase(id(1))).rejects.toThrow('journal_native_operation_failed')
  await first.db.execute(ACCOUNT_GATE_SCHEMA)
  await first.db.run("INSERT INTO sf_account_gate VALUES(1,1,0,'empty',NULL,NULL)")
  // A transaction that the page leaves open counts for nothing.
  const left = first.db.transaction(async (tx) => {
    await tx.run("UPDATE sf_account_gate SET state='blocked'")
    load()
    await platform.openDatabase(id(1)).then(async (second) => {
      expect(await second.db.query('SELECT state FROM sf_account_gate')).toEqual([{ state: 'empty' }])
      await second.close()
    })
    await tx.query('SELECT 1')
  })
  await expect(left).rejects.toThrow('journal_native_operation_failed')
})

test('statements that end a transaction are all kept, or none', async () => {
  const { db } = await platform.openDatabase(id(1))
  await db.execute(ACCOUNT_GATE_SCHEMA)
  const insert = { sql: "INSERT INTO sf_account_gate VALUES(1,1,0,'empty',NULL,NULL)" }
  const write = (count: number) => db.transaction(async (tx) => tx.finish(Array(count).fill(insert)))
  await expect(write(2)).rejects.toThrow('journal_native_operation_failed')
  expect(await db.query('SELECT state FROM sf_account_gate')).toEqual([])
  await write(1)
  expect(await db.query('SELECT state FROM sf_account_gate')).toEqual([{ state: 'empty' }])
})

test.each([
  ['SELECT * FROM pragma_user_version; DELETE FROM sqlite_master', []],
  ['VACUUM', []],
])('a journal runs no %s', async (sql, params) => {
  const bridge = program.load()
  const lease = await bridge.foundationJournalOpen(id(1))
  for (const kind of ['query', 'run', 'execute'] as const) {
    await expect(bridge.foundationJournalCall(lease, { kind, sql, params })).rejects.toThrow(
      'journal_native_operation_failed',
    )
  }
})

test('only the main page is served, and nobody opens the registry as a journal', async () => {
  const bridge = program.load()
  await expect(bridge.foundationJournalOpen(REGISTRY_JOURNAL_ID)).rejects.toThrow('journal_native_operation_failed')
  const other = program.bridgeOf({ alive: true } as never)
  await expect(other.foundationRegistryOpen()).rejects.toThrow('registry_native_operation_failed')
  await expect(other.foundationSecretRead()).rejects.toThrow('journal_native_operation_failed')
})

test.each([
  ['a disk that is plugged in again', '7:300:99', '8:300:99', true],
  ['another folder with the same name', '7:300:99', '7:301:99', false],
  ['a folder made anew', '7:300:99', '7:300:100', false],
  ['a network folder that is mounted again', '7:300:0', '8:300:0', true],
  ['the top folders of two disks that know no time of creation', '7:1:0', '8:1:0', false],
])('whether it is the same folder: %s', (_case, before, now, expected) => {
  const root = (numbers: string) => ({ canonicalPath: '/media/notes', identity: `desktop:${numbers}` })
  expect(sameSyncRoot(root(before), root(now))).toBe(expected)
})

test.each([
  ['a renamed folder', '/media/notes', '7:300:99', true],
  ['another folder', '/media/notes', '7:301:99', false],
  ['the same place', '/media/diary', '7:300:99', false],
  ['a folder that may have taken the number of a deleted one', '/media/notes', '7:300:0', false],
])('whether a folder has moved here: %s', (_case, canonicalPath, numbers, expected) => {
  const identity = `desktop:${numbers}`
  const now = { canonicalPath: '/media/diary', identity: identity.replace('7:', '8:') }
  expect(isMovedRoot({ canonicalPath, identity: identity.replace('301', '302') }, now)).toBe(expected)
})

test('a folder stays connected when its disk has got another number, which is noted', async () => {
  const { catalogue } = await platform.openRegistry()
  const root = await inspectSyncRoot(vault)
  const before = { ...root, identity: root.identity.replace(/\d+/, '1') }
  await catalogue.allocate(bindingOf(1), before)
  await catalogue.markReady(id(1))
  expect(await catalogue.allocate(bindingOf(1), root)).toEqual({ binding: bindingOf(1), root, state: 'ready' })
  expect(await catalogue.list()).toEqual([{ binding: bindingOf(1), root, state: 'ready' }])
  const { fs } = await platform.openFiles(before)
  expect(await fs.exists(vault)).toBe(true)
})

test('a folder has one binding, and a cloud vault one folder', async () => {
  const { catalogue } = await platform.openRegistry()
  const inspect = async (name: string) => {
    mkdirSync(join(vault, name), { recursive: true })
    return inspectSyncRoot(join(vault, name))
  }
  const notes = await inspect('Notes')
  const first = { binding: bindingOf(1), root: notes, state: 'allocated' }
  expect(await catalogue.allocate(bindingOf(1), notes)).toEqual(first)
  expect(await catalogue.markReady(id(1))).toEqual({ ...first, state: 'ready' })
  expect(await catalogue.allocate(bindingOf(1), notes)).toEqual({ ...first, state: 'ready' })

  const refused = [
    [bindingOf(1, { accountId: 'other' }), notes],
    [bindingOf(2), await inspect('Notes/Below')],
    // The same folder where letter case tells no names apart.
    [bindingOf(2), await inspect('notes/Below')],
    [bindingOf(2, { scope: bindingOf(1).scope }), await inspect('Other')],
    [bindingOf(2, { rootId: bindingOf(1).rootId }), await inspect('Other')],
    [bindingOf(2), { ...(await inspect('Other')), identity: 'desktop:1:2:3' }],
  ] as const
  for (const [binding, root] of refused) {
    await expect(catalogue.allocate(binding, root)).rejects.toThrow('registry_native_operation_failed')
  }
  await catalogue.allocate(bindingOf(2, { accountId: 'other', scope: bindingOf(1).scope }), await inspect('Other'))

  await catalogue.retire(id(1))
  await expect(catalogue.allocate(bindingOf(1), notes)).rejects.toThrow('registry_native_operation_failed')
  await catalogue.allocate(bindingOf(3), notes)
  expect((await catalogue.list()).map(({ binding }) => binding.bindingId)).toEqual([id(2), id(3)])
})

test('files are created and moved, never overwritten', async () => {
  const { fs } = await platform.openFiles(await inspectSyncRoot(vault))
  const path = (name: string) => join(vault, name)
  const bytes = new TextEncoder().encode('one')
  await fs.writeFileBytesNoReplace(path('Folder/a.md'), bytes)
  writeFileSync(path('b.md'), 'two')
  await expect(fs.writeFileBytesNoReplace(path('b.md'), bytes)).rejects.toThrow('file_native_operation_failed')
  await expect(fs.renameNoReplace!(path('Folder/a.md'), path('b.md'))).rejects.toThrow('file_native_operation_failed')
  await expect(fs.readFileBytes(join(vault, '../elsewhere'))).rejects.toThrow('file_native_operation_failed')
  await expect(fs.deleteFile(path('b.md'))).rejects.toThrow('file_operation_not_supported')
  expect(readFileSync(path('b.md'), 'utf8')).toBe('two')

  expect(await fs.readStableFileBytes!(path('Folder/a.md'))).toEqual(bytes)
  const { sha256 } = await fs.hashStableFile!(path('Folder/a.md'))
  expect(sha256).toBe('7692c3ad3540bb803c020b3aee66cd8887123234ea0c6e7143c0add73ff431ed')
  const listed = await fs.readdir(vault)
  expect(listed.map(({ name, isDirectory }) => [name, isDirectory]).toSorted()).toEqual([
    ['Folder', true],
    ['b.md', false],
  ])
  expect(listed[0]!.modified).toBeInstanceOf(Date)
})

test('a recovery folder is removed with what sync has put there, and with nothing else', async () => {
  const { fs } = await platform.openFiles(await inspectSyncRoot(vault))
  const recovery = join(vault, `.yorv/sync-foundation/${id(1)}`)
  const fill = (folder: string, names: string[]) => {
    mkdirSync(join(recovery, folder, 'staged'), { recursive: true })
    for (const name of names) writeFileSync(join(recovery, folder, name), 'x')
  }
  fill(`resolutions/${id(2)}`, ['staged/0', 'staged/7'])
  expect(await fs.removeRecoveryFolder!(join(recovery, `resolutions/${id(2)}`))).toEqual({
    removed: 2,
    folderRemoved: true,
  })
  fill(`resolutions/${id(3)}`, ['staged/0', 'mine.md'])
  expect(await fs.removeRecoveryFolder!(join(recovery, `resolutions/${id(3)}`))).toEqual({
    removed: 1,
    folderRemoved: false,
  })
  await expect(fs.removeRecoveryFolder!(join(recovery, 'resolutions'))).rejects.toThrow('not_supported')
  // This path ends like one of ours, but is in a folder of the user's.
  const copy = join(vault, `Copy/.yorv/sync-foundation/${id(1)}/intents/${id(4)}`)
  mkdirSync(copy, { recursive: true })
  await expect(fs.removeRecoveryFolder!(copy)).rejects.toThrow('file_native_operation_failed')
})

test('what sync has displaced goes when its connection ends, unless sync was cut off there', async () => {
  const { catalogue } = await platform.openRegistry()
  await catalogue.allocate(bindingOf(1), await inspectSyncRoot(vault))
  const root = join(vault, '.yorv/sync-foundation')
  const [own, other] = [id(1), id(2)]
  const unfinished = [`${own}/intents/${id(4)}/before`, `${own}/resolutions/${id(6)}/before/0`]
  const needed = [...unfinished, `${other}/intents/${id(3)}/before`]
  const staged = [`${own}/intents/${id(4)}/incoming`, `${own}/resolutions/${id(6)}/staged/1`]
  const finished = [`${own}/intents/${id(3)}/before`, `${own}/resolutions/${id(5)}/before/0`]
  for (const name of [...needed, ...staged, ...finished]) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), 'private')
  }
  mkdirSync(join(root, own, `resolutions/${id(5)}/staged`))
  await catalogue.retire(own)
  const left = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((name) => /before/.test(name))
  expect(left.filter((name) => statSync(join(root, name)).isFile()).toSorted()).toEqual(needed.toSorted())
})

test('while sync has the folder to itself, saves wait, and so do its own other reads', async () => {
  const { fs, exclusive } = await platform.openFiles(await inspectSyncRoot(vault))
  const note = join(vault, 'note.md')
  writeFileSync(note, 'before')
  const order: string[] = []
  const others: Promise<unknown>[] = []
  await exclusive(async (files) => {
    others.push(
      createLockedFileApi()
        .writeFile(note, 'after')
        .then(() => order.push('saved')),
    )
    // These are more requests than the main process handles at once.
    others.push(...Array.from({ length: 8 }, () => fs.readFile(note).then(() => order.push('read'))))
    const read = await Promise.all(Array.from({ length: 8 }, () => files.readFile(note)))
    expect(new Set(read)).toEqual(new Set(['before']))
    order.push('done')
  })
  await Promise.all(others)
  expect(order[0]).toBe('done')
  expect(readFileSync(note, 'utf8')).toBe('after')
})

test('another folder in the place of the synced one is never touched', async () => {
  const folder = join(vault, 'Notes')
  mkdirSync(folder)
  const root = await inspectSyncRoot(folder)
  const files = await platform.openFiles(root)
  await expect(platform.openFiles(root)).rejects.toThrow('file_native_operation_failed')
  renameSync(folder, join(vault, 'Away'))
  mkdirSync(folder)
  await expect(files.fs.mkdir(join(folder, 'new'))).rejects.toThrow('file_native_operation_failed')
  await expect(files.exclusive(() => {})).rejects.toThrow('file_native_operation_failed')
  expect((await createLockedFileApi().readdir(folder)).length).toBe(0)
  await files.close()
  await platform.openFiles(await inspectSyncRoot(folder))
})

test('a folder that was gone for a while can be opened again', async () => {
  const folder = join(vault, 'Notes')
  mkdirSync(folder)
  const root = await inspectSyncRoot(folder)
  const files = await platform.openFiles(root)
  renameSync(folder, join(vault, 'Away'))
  await expect(files.fs.exists(join(folder, 'a.md'))).rejects.toThrow('file_native_operation_failed')
  renameSync(join(vault, 'Away'), folder)
  await files.close()
  expect(await (await platform.openFiles(root)).fs.readdir(folder)).toEqual([])
})

test('the secret is sealed, or not stored at all', async () => {
  const { storage } = platform
  const secret = 'ü'.repeat(8192)
  await storage.write(secret)
  expect(await storage.read()).toBe(secret)
  await expect(storage.write(`${secret}a`)).rejects.toThrow('journal_native_operation_failed')
  expect(await storage.read()).toBe(secret)

  program.desktop.has.keystore = false
  await expect(storage.read()).rejects.toThrow('secure_storage_unavailable')
  await storage.remove()
  expect(await storage.read()).toBeNull()
  await expect(storage.write('a')).rejects.toThrow('secure_storage_unavailable')
})
