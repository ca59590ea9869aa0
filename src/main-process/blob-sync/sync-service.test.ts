import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RequestName } from '#shared/channels'
import { sharedBindingLease, TransportError, type SyncServiceClient } from '#shared/sync/service/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase } from '../database/index.ts'
import { registerSyncService } from './channels.ts'
import { withRenameIntent } from './rename-intents.ts'
import { createMemoryVault } from './run/fixtures/memory-vault.ts'

const credentials = { vaultKey: new Uint8Array(32).fill(7), sessionToken: 'token', workerUrl: 'https://sync.example' }
const account = { ...credentials, email: 'ana@example.org', userId: 'ana', masterKey: null, wrappedVaultKey: null }

// The program asks the other engine, which throws if there is no such folder.
sharedBindingLease.installAdmission(async (folder) => {
  realpathSync(folder)
  return { release() {} }
})

let cloud: ReturnType<typeof createMemoryVault>
beforeEach(() => {
  cloud = createMemoryVault()
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => vi.restoreAllMocks())

/** A program on one vault. `restart` is a crash: nothing is closed in order. */
function createDevice() {
  const dataFolder = tempFolder()
  const index = openIndexDatabase(join(dataFolder, 'index.db'))
  const db = createCallbackDb(getTransactionScope(index.getDb()))
  const events: [string, unknown][] = []
  const page = { send: (name: string, payload: unknown) => void events.push([name, payload]) }
  const device = { vault: join(tempFolder(), 'vault'), dataFolder, index, events, ask, restart }
  mkdirSync(device.vault)
  let handlers: Map<string, (...args: unknown[]) => unknown>

  function ask(name: RequestName, ...args: unknown[]): Promise<Record<string, never>> {
    return Promise.resolve(handlers.get(name)!(page, ...args) as Record<string, never>)
  }
  function restart(): void {
    handlers = new Map()
    registerSyncService(
      {
        channels: { handle: (name: string, handler: never) => void handlers.set(name, handler) },
        dataFolder,
        desktop: {
          keystore: {
            available: () => true,
            unlock: async () => true,
            seal: Buffer.from,
            unseal: (sealed: Uint8Array) => Buffer.from(sealed).toString(),
          },
        },
        getDb: () => db,
        getMainPage: () => page,
        getVaultPath: () => device.vault,
        index,
        indexing: { purgeNoteMetadata: async () => {} },
        pages: { broadcast: () => {} },
        isVaultConnected: async () => false,
        markSyncWrite: () => {},
        protection: { moveProtectedKeys: () => {} },
        settings: {
          portableSettingsSnapshot: () => ({}),
          sealSecret: (secret: string) => secret,
          applySyncedSettings: async () => false,
        },
      } as unknown as Parameters<typeof registerSyncService>[0],
      '1',
      () => cloud.client as SyncServiceClient,
    )
  }
  restart()
  return device
}

async function connect() {
  const device = createDevice()
  expect(await device.ask('sync-bind-vault', device.vault, 'cloud')).toMatchObject({ ok: true })
  return device
}
const sync = (device: ReturnType<typeof createDevice>, more = {}) =>
  device.ask('sync-now', { ...credentials, trigger: 'manual', ...more })

test('a note gets from one device to another, whose window hears of it', async () => {
  const [a, b] = [await connect(), await connect()]
  writeFileSync(join(a.vault, 'Plan.md'), 'one')
  expect(await sync(a)).toMatchObject({ ok: true, push: { uploaded: [{ path: '/Plan.md' }] } })
  expect(await sync(b)).toMatchObject({ ok: true, pull: { downloaded: [{ path: '/Plan.md' }] } })
  expect(readFileSync(join(b.vault, 'Plan.md'), 'utf8')).toBe('one')
  expect(b.events).toMatchObject([['file-added', { path: join(b.vault, 'Plan.md') }]])

  const binding = { localPath: b.vault, remoteVaultId: 'cloud' }
  expect(await b.ask('sync-list-activity-history', binding)).toMatchObject({
    entries: [{ kind: 'run', outcome: 'success', downloaded: 1 }],
  })
  expect(await b.ask('sync-get-health-evidence')).toMatchObject({ available: true, binding, lastError: null })
})

test('a link to the root of the disk can not be connected, and folders can be after it', async () => {
  const device = createDevice()
  const link = join(device.dataFolder, 'link')
  symlinkSync('/', link)
  expect(await device.ask('sync-bind-vault', link, 'disk')).toMatchObject({ ok: false, error: 'invalid arguments' })
  expect(await device.ask('sync-bind-vault', device.vault, 'cloud')).toMatchObject({ ok: true })
})

test('a folder that was renamed on another device is one rename here', async () => {
  const [a, b] = [await connect(), await connect()]
  const [from, to] = [join(a.vault, 'Notes'), join(a.vault, 'Archive')]
  mkdirSync(from)
  for (const name of ['one.md', 'two.md']) writeFileSync(join(from, name), name)
  await sync(a)
  await sync(b)
  const rename = (from: string, to: string) =>
    withRenameIntent(
      getTransactionScope(a.index.getDb()),
      { vault: a.vault, from, to, isFolder: async () => true },
      async () => renameSync(from, to),
    )
  await rename(from, to)
  await sync(a)
  b.events.length = 0
  await sync(b)
  expect(readdirSync(join(b.vault, 'Archive'))).toEqual(['one.md', 'two.md'])
  const event = { oldPath: join(b.vault, 'Notes'), newPath: join(b.vault, 'Archive'), isSynced: true }
  expect(b.events).toEqual([['file-renamed', event]])
  expect(existsSync(join(b.vault, 'Notes'))).toBe(false)

  // What another device does not know keeps the folder.
  writeFileSync(join(b.vault, 'Archive/.hidden'), '')
  await rename(to, from)
  await sync(a)
  await sync(b)
  expect(readdirSync(join(b.vault, 'Archive'))).toEqual(['.hidden'])
  expect(readdirSync(join(b.vault, 'Notes'))).toEqual(['one.md', 'two.md'])
})

test('what a canceled run has brought is told to the window all the same', async () => {
  const [a, b] = [await connect(), await connect()]
  writeFileSync(join(a.vault, 'Plan.md'), 'one')
  await sync(a)
  writeFileSync(join(b.vault, 'Other.md'), 'two')
  const { uploadBlob } = cloud.client
  cloud.client.uploadBlob = async (...upload) => {
    const run = await b.ask('sync-get-run-status')
    await b.ask('sync-cancel-run', run)
    return uploadBlob(...upload)
  }
  expect(await sync(b)).toMatchObject({ ok: false, code: 'canceled' })
  expect(readFileSync(join(b.vault, 'Plan.md'), 'utf8')).toBe('one')
  expect(b.events).toMatchObject([['file-added', { path: join(b.vault, 'Plan.md') }]])
})

test('a run that finds no network leaves nothing to recover, and says so once', async () => {
  const device = await connect()
  cloud.isOnline = false
  expect(await sync(device)).toMatchObject({ ok: false, code: 'network' })
  expect(await sync(device)).toMatchObject({ ok: false, code: 'network' })
  const history = await device.ask('sync-list-activity-history', { localPath: device.vault, remoteVaultId: 'cloud' })
  expect(history).toMatchObject({ entries: [{ kind: 'offline', occurrenceCount: 2 }] })
  cloud.isOnline = true
  const down = new TransportError('HTTP 503', 'server', { retryable: true })
  vi.spyOn(cloud.client, 'listManifest').mockRejectedValueOnce(down)
  expect(await sync(device)).toMatchObject({ ok: false, code: 'network' })
  expect(await sync(device)).toMatchObject({ ok: true })
})

test('a clock that is set back during a run stops neither this one nor later ones', async () => {
  const [a, b] = [await connect(), await connect()]
  writeFileSync(join(a.vault, 'Plan.md'), 'one')
  await sync(a)
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000)
  const { downloadBlob } = cloud.client
  cloud.client.downloadBlob = async (...download) => {
    clock.mockRestore()
    return downloadBlob(...download)
  }
  expect(await sync(b)).toMatchObject({ ok: true })
  expect(readFileSync(join(b.vault, 'Plan.md'), 'utf8')).toBe('one')

  // An earlier version stopped here for good.
  const times = { startedAt: 2, updatedAt: 1 }
  const run = { version: 1, runId: 'run', endpointKind: 'active', trigger: 'manual', ...times }
  await b.index.storePreference(
    'sync.active_run_marker',
    JSON.stringify({ ...run, state: 'interrupted', bindingFingerprint: 'b'.repeat(64) }),
  )
  b.restart()
  expect(await sync(b)).toMatchObject({ ok: true })
})

test('a vault whose disk is gone deletes nothing, and is not made anew', async () => {
  const device = await connect()
  writeFileSync(join(device.vault, 'Plan.md'), 'one')
  await sync(device)
  const backups = () => readdirSync(join(device.vault, '.yorv/backups'))
  await vi.waitFor(() => expect(backups()).toContainEqual(expect.stringMatching(/^vault.*gz$/)))
  renameSync(device.vault, `${device.vault} unplugged`)
  expect(await sync(device)).toMatchObject({ ok: false })
  expect(cloud.live()).toHaveLength(1)
  expect(existsSync(device.vault)).toBe(false)
  renameSync(`${device.vault} unplugged`, device.vault)
  expect(await sync(device)).toMatchObject({ ok: true, push: { unchanged: 1 } })
})

test('a paused folder syncs only when the user asks', async () => {
  const device = await connect()
  const binding = { localPath: device.vault, remoteVaultId: 'cloud' }
  expect(await device.ask('sync-set-binding-paused', { ...binding, paused: true })).toMatchObject({ ok: true })
  expect(await device.ask('sync-start-run', { ...credentials, trigger: 'file-change' })).toMatchObject({
    code: 'sync_paused',
  })
  expect(await sync(device)).toMatchObject({ ok: true })
})

test('a moved vault stays connected, a copied one does not take over its connection', async () => {
  const device = await connect()
  const moved = `${device.vault} moved`
  renameSync(device.vault, moved)
  device.vault = moved
  expect(await device.ask('sync-get-vault-connections')).toEqual({ [moved]: 'cloud' })

  // On another disk, with a link in its old place.
  const far = join(tempFolder(), 'far')
  renameSync(moved, far)
  symlinkSync(far, moved)
  expect(await device.ask('sync-get-vault-connections')).toEqual({ [far]: 'cloud', [moved]: 'cloud' })
  expect(await sync(device)).toMatchObject({ ok: true })

  const copy = join(tempFolder(), 'copy')
  mkdirSync(copy)
  writeFileSync(join(copy, '.yorv-sync'), 'cloud')
  device.vault = copy
  expect(await device.ask('sync-get-vault-connections')).toEqual({ [far]: 'cloud' })
})

test('a folder that was replaced by a backup deletes nothing elsewhere, and goes on once it is connected anew', async () => {
  const [a, b] = [await connect(), await connect()]
  for (const name of ['Plan.md', 'Roof.md']) writeFileSync(join(a.vault, name), name)
  await sync(a)
  await sync(b)
  renameSync(a.vault, `${a.vault} old`)
  mkdirSync(a.vault)
  writeFileSync(join(a.vault, 'Plan.md'), 'Plan.md')
  writeFileSync(join(a.vault, '.yorv-sync'), 'cloud')
  expect(await sync(a)).toMatchObject({ ok: false, error: expect.stringContaining('connect it anew') })
  expect(await a.ask('sync-get-binding-controls')).toMatchObject({ isInterrupted: false })
  await sync(b)
  expect(readdirSync(b.vault)).toContain('Roof.md')

  await a.ask('sync-disconnect-binding', { localPath: a.vault, remoteVaultId: 'cloud' })
  await a.ask('sync-bind-vault', a.vault, 'cloud')
  expect(await sync(a)).toMatchObject({ ok: true })
  expect(readdirSync(a.vault)).toContain('Roof.md')
})

test('signing out disconnects the folders for good, and keeps every note', async () => {
  const device = await connect()
  writeFileSync(join(device.vault, 'Plan.md'), 'one')
  await sync(device)
  await device.ask('sync-save-session', account)
  expect(await device.ask('sync-clear-session')).toEqual({ ok: true })
  expect(await device.ask('sync-has-session')).toBe(false)
  expect(await device.ask('sync-get-vault-connections')).toEqual({})
  expect(device.index.getDb().prepare('SELECT * FROM sync_state').all()).toEqual([])
  expect(readFileSync(join(device.vault, 'Plan.md'), 'utf8')).toBe('one')
  // Not even the marker file of an old backup binds it again.
  writeFileSync(join(device.vault, '.yorv-sync'), 'cloud')
  expect(await device.ask('sync-get-vault-connections')).toEqual({})
})

test('whoever has deleted a synced folder can sign out, and connect its cloud vault to another one', async () => {
  const device = await connect()
  rmSync(device.vault, { recursive: true })
  device.vault = tempFolder()
  expect(await device.ask('sync-bind-vault', device.vault, 'cloud')).toMatchObject({ error: 'remote_already_bound' })
  expect(await device.ask('sync-clear-session')).toEqual({ ok: true })
  expect(await device.ask('sync-bind-vault', device.vault, 'cloud')).toMatchObject({ ok: true })
})

test('a disconnect that was cut off is finished by the next look at the connections', async () => {
  const device = await connect()
  await sync(device)
  await device.index.storePreference(
    'sync.disconnect_journal',
    JSON.stringify({ localPath: device.vault, remoteVaultId: 'cloud' }),
  )
  device.restart()
  expect(await device.ask('sync-get-vault-connections')).toEqual({})
  expect(readdirSync(device.vault)).not.toContain('.yorv-sync')
  expect(device.index.getPreference('sync.disconnect_journal')).toBe('')
})

test('a deleted cloud vault leaves the notes, and nothing that could be sent to it', async () => {
  const device = await connect()
  writeFileSync(join(device.vault, 'Plan.md'), 'one')
  await sync(device)
  const requests: string[] = []
  const server = createServer((request, response) => {
    requests.push(`${request.method} ${request.url} ${request.headers.authorization}`)
    // The first answer is lost, and by the second request the vault is gone.
    if (requests.length === 1) request.socket.destroy()
    else response.writeHead(404).end('{}')
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  const workerUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await device.ask('sync-save-session', { ...account, workerUrl })

  const request = { expectedUserId: 'ana', remoteVaultId: 'cloud' }
  expect(await device.ask('sync-delete-remote-vault', request)).toMatchObject({ code: 'remote_delete_failed' })
  device.restart()
  expect(await sync(device)).toMatchObject({ ok: false })
  expect(await device.ask('sync-delete-remote-vault', request)).toMatchObject({ ok: true, disposition: 'resumed' })
  server.close()
  expect(requests).toEqual(Array(2).fill('DELETE /api/vaults/cloud Bearer token'))
  expect(readFileSync(join(device.vault, 'Plan.md'), 'utf8')).toBe('one')
  expect(await device.ask('sync-get-vault-connections')).toEqual({})
  expect(device.index.getDb().prepare('SELECT * FROM sync_state').all()).toEqual([])
  expect(await device.ask('sync-get-destructive-action-status')).toBeNull()
  // What can't be trusted stops sync, and is no deletion that the user could be asked to go on with.
  await device.index.storePreference('sync.active_run_marker', 'damaged')
  expect(await device.ask('sync-get-destructive-action-status')).toBeNull()
})
