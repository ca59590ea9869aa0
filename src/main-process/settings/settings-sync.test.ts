import Database from 'better-sqlite3'
import { expect, test, vi } from 'vitest'
import type { StoredSettings } from '#shared/settings'
import { createSecretSealer } from './secret-sealer.ts'
import { createSettingsSync } from './settings-sync.ts'

test('changed settings are queued once, for a vault that has a place in the cloud', async () => {
  const connection = new Database(':memory:')
  connection.exec(`CREATE TABLE state_sync_queue (
    vault_id TEXT, entity_key TEXT, queued_at INTEGER, attempts INTEGER, PRIMARY KEY (vault_id, entity_key))`)
  const preferences = new Map<string, string>()
  const sealer = createSecretSealer({
    available: () => true,
    seal: (text) => Buffer.from(`${Math.random()}|${text}`),
    unseal: (bytes) => Buffer.from(bytes).toString().split('|')[1]!,
  })
  let remoteVaultId: string | null = null
  const announced: string[] = []
  const configureToolServer = vi.fn()
  const sync = createSettingsSync({
    settings: {
      ...sealer,
      readSettingsFile: () => ({}),
      portableSettingsSnapshot: (settings: StoredSettings) => ({
        ...settings,
        'ai.apiKey': sealer.unsealSecret(settings['ai.apiKey'] as string),
      }),
    },
    connection,
    scope: { step: async (work) => work() },
    getPreference: (key) => preferences.get(key) ?? null,
    setPreference: (key, value) => void preferences.set(key, value),
    getRemoteVaultId: () => remoteVaultId,
    configureToolServer,
    announceQueued: () => announced.push('queued'),
  })
  const settle = () => new Promise((done) => setTimeout(done))

  sync.settingsSaved({ 'ai.apiKey': 'secret', a: 1 })
  await settle()
  expect([announced, configureToolServer.mock.calls.length, preferences.size]).toEqual([[], 1, 0])

  remoteVaultId = 'cloud'
  sync.settingsSaved({ 'ai.apiKey': 'secret', a: 1 })
  sync.settingsSaved({ a: 1, 'ai.apiKey': 'secret' })
  await vi.waitFor(() => expect(announced).toHaveLength(1))
  await settle()
  expect(announced).toHaveLength(1)
  expect(preferences.get('_sync.settings')).not.toContain('secret')
  expect(connection.prepare('SELECT vault_id, entity_key, attempts FROM state_sync_queue').all()).toEqual([
    { vault_id: 'cloud', entity_key: 'settings:user', attempts: 0 },
  ])

  preferences.set('_sync.settings', 'damaged')
  sync.settingsSaved({ 'ai.apiKey': 'secret', a: 1 })
  await vi.waitFor(() => expect(announced).toHaveLength(2))
})
