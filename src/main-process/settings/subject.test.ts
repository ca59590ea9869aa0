import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createKeystore } from '#desktop/system/keystore.ts'
import { createChannels } from '../channels/index.ts'
import { getTransactionScope, openIndexDatabase } from '../database/index.ts'
import { createSettingsStore, createSettingsSubject } from './index.ts'

test('an API key in the clear is sealed although the keyring answers after the start', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const folder = tempFolder()
  const index = openIndexDatabase(join(folder, 'yorv.db'))
  onTestFinished(() => {
    index.getDb().close()
    return rm(folder, { recursive: true })
  })
  const keystore = createKeystore({ fetchKey: () => delay(20, new Uint8Array(32)), log() {} })
  const settings = createSettingsStore({ folder, keystore })
  await writeFile(settings.path, JSON.stringify({ 'ai.openai.apiKey': 'sk-open' }))

  const { registry: channels, pages } = createChannels()
  const others = {
    windows: { showMessage() {} },
    scope: getTransactionScope(index.getDb()),
    getRemoteVaultId: () => null,
    configureToolServer() {},
  }
  createSettingsSubject({ channels, pages, index, desktop: { keystore }, settings, ...others }).start[
    'plaintext secrets'
  ]()
  await vi.waitFor(async () => expect(await readFile(settings.path, 'utf8')).not.toContain('sk-open'))
  expect(settings.getSetting('ai.openai.apiKey')).toBe('sk-open')
})
