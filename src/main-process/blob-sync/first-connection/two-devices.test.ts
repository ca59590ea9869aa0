import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { RequestName } from '#shared/channels'
import { newSyncAccount } from '#tests/sync-credentials.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase } from '../../database/index.ts'
import { registerSyncService } from '../channels.ts'

let service: SyncService
beforeAll(async () => {
  service = await startSyncService(tempFolder())
})
afterAll(() => service.stop())

function createDevice(files: Record<string, string | Uint8Array>) {
  const dataFolder = tempFolder()
  const vault = join(tempFolder(), 'vault')
  mkdirSync(vault)
  for (const [name, text] of Object.entries(files)) writeFileSync(join(vault, name), text)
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
  )
  const ask = async (name: RequestName, ...args: unknown[]) => (await handlers.get(name)!(page, ...args)) as any
  const contents = () =>
    readdirSync(vault)
      .filter((name) => !name.startsWith('.'))
      .map((name) => [name, readFileSync(join(vault, name), 'latin1')])
      .sort()
  return { ask, vault, contents }
}

test('a folder is uploaded as a whole, and another one with notes of its own joins it', async () => {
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

  async function connect({ ask, vault: localPath }: ReturnType<typeof createDevice>) {
    const request = { ...credentials, localPath, remoteVaultId, remoteVaultName: 'Notes', mode: 'current_folder' }
    const { review, error } = await ask('sync-preview-connection', request)
    expect(error).toBeUndefined()
    const started = await ask('sync-confirm-connection', { ...credentials, setupId: review.setup.id })
    expect(started).toMatchObject({ ok: true })
    await expect
      .poll(async () => (await ask('sync-get-connection-status', {})).status?.state, { timeout: 10_000 })
      .not.toBe('running')
    const { status } = await ask('sync-get-connection-status', {})
    await ask('sync-acknowledge-connection', { setupId: review.setup.id })
    return status
  }
  const latin1 = Buffer.from('caf\xe9', 'latin1')
  const a = createDevice({ 'Plan.md': 'from A', 'Old.md': latin1 })
  const b = createDevice({ 'Plan.md': 'from B', 'Mine.md': 'mine' })
  expect(await connect(a)).toMatchObject({ state: 'activated', counts: { uploaded: 2 } })
  expect(await connect(b)).toMatchObject({ state: 'activated', counts: { uploaded: 2, conflictsPreserved: 1 } })
  expect(await a.ask('sync-now', { ...credentials, trigger: 'manual' })).toMatchObject({ ok: true })
  expect(a.contents()).toEqual(b.contents())
  expect(a.contents().map(([, text]) => text)).toEqual(['mine', 'café', 'from B', 'from A'])
})
