import { rmSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { fakeDesktop } from '#desktop/fake/index.ts'
import { bridgeTable } from '#shared/channels'
import { createSettingsStore } from '../settings/index.ts'
import { createCore } from './core.ts'
import { programFolder } from '../folders.ts'
import { createSubjects } from './subjects.ts'

test('every request of a page finds its handler', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const folder = tempFolder()
  vi.stubEnv('XDG_CONFIG_HOME', folder)
  const desktop = fakeDesktop()
  const settings = createSettingsStore({ folder, keystore: desktop.keystore })
  const core = createCore({
    root: programFolder(),
    folder,
    packaged: false,
    settings,
    desktop,
    hungWindow: { wasHung: () => false, set() {} },
    homeMove: null,
    isQuitting: () => false,
    quit() {},
  })
  onTestFinished(() => {
    vi.unstubAllEnvs()
    core.context.index.getDb().close()
    rmSync(folder, { recursive: true })
  })
  createSubjects(core)
  // In its turn, so that nothing is left to do when the index closes.
  await core.context.getDb().query('SELECT 1')

  const { connector, ...members } = bridgeTable
  const asked = [...Object.values(members), ...Object.values(connector)].filter(({ kind }) => kind !== 'event')
  const { handle, listen } = core.context.channels
  const unserved = asked.filter(({ kind, channel }) => {
    try {
      if (kind === 'request') handle(channel as 'cancel-find-in-files', () => {})
      else listen(channel as 'language-changed', () => {})
      return true
    } catch {
      // The channel has a handler already, and refuses a second one.
      return false
    }
  })
  expect(unserved.map(({ channel }) => channel)).toEqual([])
})
