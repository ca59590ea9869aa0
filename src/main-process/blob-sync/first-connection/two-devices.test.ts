import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { RequestName } from '#shared/channels'
import type { SyncServiceClient } from '#shared/sync/service/index.ts'
import { newSyncAccount } from '#tests/sync-credentials.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'

let service: SyncService
beforeAll(async () => {
  service = await startSyncService(tempFolder())
})
afterAll(() => service.stop())

type Device = ReturnType<typeof createDevice>

function createDevice(files: Record<string, string | Uint8Array>) {
  const vault = join(tempFolder(), 'vault')
  mkdirSync(vault)
  for (const [name, text] of Object.entries(files)) writeFileSync(join(vault, name), text)
  const contents = () =>
    readdirSync(vault)
      .filter((name) => !name.startsWith('.'))
      .map((name) => [name, readFileSync(join(vault, name), 'latin1')])
      .sort()
  return { vault, dataFolder: tempFolder(), contents }
}

/** Starts the main process's part anew, with nothing but what is on the disk. An earlier one counts as killed. */
async function start(
  { vault, dataFolder }: Device,
  wrap: (client: SyncServiceClient) => SyncServiceClient = (client) => client,
) {
  vi.resetModules()
  const { createCallbackDb, getTransactionScope, openIndexDatabase } = await import('../../database/index.ts')
  const { registerSyncService } = await import('../channels.ts')
  const { connectToService } = await import('../control/service-fetch.ts')
  const index = openIndexDatabase(join(dataFolder, 'index.db'))
  const db = createCallbackDb(getTransactionScope(index.getDb()))
  const handlers = new Map<string, (...args: unknown[]) => unknown>()
  const page = { send: () => {} }
  registerSyncService(
    {
      channels: { handle: (name: string, handler: never) => void handlers.set(name, handler) },
      dataFolder,
      desktop: { keystore: { available: () => true, unlock: async () => true, seal: Buffer.from, unseal: String } },
      getDb: () => db,
      getMainPage: () => page,
      getVaultPath: () => vault,
      index,
      indexing: { purgeNoteMetadata: async () => {} },
      pages: { broadcast: () => {} },
      isVaultConnected: async () => false,
      markSyncWrite: () => {},
      settings: {
        portableSettingsSnapshot: () => ({}),
        sealSecret: (secret: string) => secret,
        applySyncedSettings: async () => false,
      },
    } as unknown as Parameters<typeof registerSyncService>[0],
    '1',
    (account, vaultId) => wrap(connectToService(account, vaultId)),
  )
  return async (name: RequestName, ...args: unknown[]) => (await handlers.get(name)!(page, ...args)) as any
}
type Ask = Awaited<ReturnType<typeof start>>

async function createCloudVault() {
  const { account, requestOptions } = await newSyncAccount(service)
  const workerUrl = account.serverOrigin
  const sessionToken = requestOptions.credential().token
  const response = await fetch(`${workerUrl}/api/vaults`, {
    method: 'POST',
    headers: { authorization: `Bearer ${sessionToken}`, 'content-type': 'application/json' },
    body: JSON.stringify({ name: 'Notes' }),
  })
  const { id: remoteVaultId } = (await response.json()) as { id: string }
  const credentials = { workerUrl, sessionToken, vaultKey: new Uint8Array(32).fill(7) }

  async function confirm(ask: Ask, { vault: localPath }: Device): Promise<string> {
    const request = { ...credentials, localPath, remoteVaultId, remoteVaultName: 'Notes', mode: 'current_folder' }
    const previewed = await ask('sync-preview-connection', request)
    expect(previewed).toMatchObject({ ok: true })
    const setupId = previewed.review.setup.id as string
    expect(await ask('sync-confirm-connection', { ...credentials, setupId })).toMatchObject({ ok: true })
    return setupId
  }
  async function outcome(ask: Ask) {
    const read = async () => (await ask('sync-get-connection-status', {})).status
    await expect.poll(async () => (await read()).state, { timeout: 10_000 }).not.toBe('running')
    return read()
  }
  async function connect(device: Device) {
    const ask = await start(device)
    await confirm(ask, device)
    return { ask, status: await outcome(ask) }
  }
  return { credentials, confirm, outcome, connect }
}

test('a folder is uploaded as a whole, and another one with notes of its own joins it', async () => {
  const { credentials, connect } = await createCloudVault()
  const latin1 = Buffer.from('caf\xe9', 'latin1')
  // The longest name that the disk allows. Hidden files and copies beside it must not get longer names.
  const longName = `${'ö'.repeat(126)}.md`
  const a = createDevice({ [longName]: 'from A', 'Old.md': latin1 })
  const b = createDevice({ [longName]: 'from B', 'Mine.md': 'mine' })
  const first = await connect(a)
  expect(first.status).toMatchObject({ state: 'activated', counts: { uploaded: 2 } })
  expect((await connect(b)).status).toMatchObject({
    state: 'activated',
    counts: { uploaded: 2, conflictsPreserved: 1 },
  })
  expect(await first.ask('sync-now', { ...credentials, trigger: 'manual' })).toMatchObject({ ok: true })
  expect(a.contents()).toEqual(b.contents())
  expect(a.contents().map(([, text]) => text)).toEqual(['mine', 'café', 'from B', 'from A'])
})

test('a folder that was disconnected with an open conflict can be connected again', async () => {
  const { credentials, connect } = await createCloudVault()
  const a = createDevice({ 'a.md': 'one' })
  const first = await connect(a)
  const b = createDevice({})
  const second = await connect(b)
  writeFileSync(join(a.vault, 'a.md'), 'two')
  writeFileSync(join(b.vault, 'a.md'), 'three')
  for (const { ask } of [first, second]) await ask('sync-now', { ...credentials, trigger: 'manual' })
  const [[localPath, remoteVaultId]] = Object.entries(await second.ask('sync-get-vault-connections')) as [
    [string, string],
  ]
  await second.ask('sync-acknowledge-connection', { setupId: second.status.setupId })
  expect(await second.ask('sync-disconnect-binding', { localPath, remoteVaultId })).toMatchObject({ ok: true })

  const { ask, status } = await connect(b)
  expect(status).toMatchObject({ state: 'activated' })
  const binding = { localVaultPath: localPath, remoteVaultId }
  const { conflicts } = await ask('sync-list-conflicts', binding)
  const conflict = { ...binding, id: conflicts[0].id }
  const { detail } = await ask('sync-get-conflict-detail', conflict)
  await ask('sync-resolve-conflict', { ...conflict, choice: 'mine', versions: detail.versions })
  expect(b.contents()).toEqual([['a.md', 'three']])
  // The copy is gone because the user has chosen, so nobody asks about its deletion.
  const { push, deletionDecisions } = await ask('sync-now', { ...credentials, trigger: 'manual' })
  expect([push.deleted.length, deletionDecisions.pendingCount]).toEqual([1, 0])
})

/** Kills a device at this request of its first sync. The cloud vault has one note. */
async function killDuring(
  call: keyof SyncServiceClient & (`${string}Upload${string}` | 'renewFirstConnectExecution'),
  here: readonly string[],
) {
  const cloud = await createCloudVault()
  await cloud.connect(createDevice({ 'a.md': 'a' }))
  const device = createDevice(Object.fromEntries(here.map((name) => [name, name])))
  let calls = 0
  let kill = () => {}
  const killed = new Promise<void>((resolve) => (kill = resolve))
  const ask = await start(device, (client) =>
    Object.assign(Object.create(client) as SyncServiceClient, {
      [call]: (...args: never[]) => {
        const isLast = ++calls === (call === 'commitAtomicInitialUpload' ? 1 : 2)
        if (isLast) kill()
        return isLast ? new Promise(() => {}) : (client[call] as (...given: never[]) => unknown)(...args)
      },
    }),
  )
  const setupId = await cloud.confirm(ask, device)
  await killed
  return { ...cloud, device, setupId }
}

test.each([
  { at: 'its upload', call: 'stageAtomicInitialUploadItem', here: ['b.md', 'c.md'], end: 'activated' },
  { at: 'its commit', call: 'commitAtomicInitialUpload', here: ['b.md'], end: 'activated' },
  { at: 'the comparison', call: 'renewFirstConnectExecution', here: ['b.md'], end: 'activated' },
  // The files that have arrived are a change since the review.
  { at: 'the end of a download', call: 'renewFirstConnectExecution', here: [], end: 'review_required' },
] as const)('a first sync that was killed during $at is resumed', async ({ call, here, end }) => {
  const { credentials, outcome, device, setupId } = await killDuring(call, here)
  const again = await start(device)
  expect(await outcome(again)).toMatchObject({ state: 'recovery_required' })
  await again('sync-recover-connection', { ...credentials, setupId, action: 'resume' })
  expect(await outcome(again)).toMatchObject({ state: end })
  expect(device.contents().map(([name]) => name)).toEqual(['a.md', ...here])
})

test('whoever deletes the folder of a first sync that was killed can discard it', async () => {
  const { device, setupId } = await killDuring('renewFirstConnectExecution', [])
  rmSync(device.vault, { recursive: true })
  const ask = await start(device)
  expect(await ask('sync-get-vault-connections')).toEqual({})
  expect(await ask('sync-recover-connection', { setupId, action: 'discard' })).toEqual({ ok: true, status: null })
})
