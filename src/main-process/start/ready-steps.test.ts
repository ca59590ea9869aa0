import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createKeystore } from '#desktop/system/keystore.ts'
import { createSettingsStore } from '../settings/index.ts'
import type { Services } from './program.ts'
import { readySteps } from './ready-steps.ts'

test('an API key in the clear is sealed although the keyring answers after the start', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'yorv-ready-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const keystore = createKeystore({ fetchKey: () => delay(20, new Uint8Array(32)), log() {} })
  const settings = createSettingsStore({ folder, keystore })
  await writeFile(settings.path, JSON.stringify({ 'ai.openai.apiKey': 'sk-open' }))

  await new Map(readySteps).get('plaintext secrets')!({ desktop: { keystore }, settings } as Services)
  await vi.waitFor(async () => expect(await readFile(settings.path, 'utf8')).not.toContain('sk-open'))
  expect(settings.getSetting('ai.openai.apiKey')).toBe('sk-open')
})
