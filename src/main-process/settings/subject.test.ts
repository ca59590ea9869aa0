import { readFile, writeFile } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createKeystore } from '#desktop/system/keystore.ts'
import { createChannels } from '../channels/index.ts'
import { createSettingsStore, createSettingsSubject } from './index.ts'

test('an API key in the clear is sealed although the keyring answers after the start', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const folder = tempFolder()
  const keystore = createKeystore({ fetchKey: () => delay(20, new Uint8Array(32)), log() {} })
  const settings = createSettingsStore({ folder, keystore })
  await writeFile(settings.path, JSON.stringify({ 'ai.openai.apiKey': 'sk-open' }))

  const { registry: channels, pages } = createChannels()
  const others = {
    windows: { showMessage() {} },
    index: { getDb: () => new Database(':memory:'), getPreference: () => null, setPreference() {} },
    scope: { step: async <Result>(work: () => Result) => work() },
    getRemoteVaultId: () => null,
    configureToolServer() {},
  }
  createSettingsSubject({ channels, pages, desktop: { keystore }, settings, ...others }).start['plaintext secrets']()
  await vi.waitFor(async () => expect(await readFile(settings.path, 'utf8')).not.toContain('sk-open'))
  expect(settings.getSetting('ai.openai.apiKey')).toBe('sk-open')
})
