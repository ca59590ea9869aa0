import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { fakeDesktop } from '#desktop/fake/index.ts'
import { bridgeTable } from '#shared/channels'
import { openIndexDatabase } from '../database/index.ts'
import { createSettingsStore } from '../settings/index.ts'
import type { Context } from './context.ts'
import { registrars } from './registrars.ts'

/** What start-up itself listens to, since it needs more than a registrar gets. */
const OF_THE_START = ['markdown-file-open-ready', 'language-changed']

test('every request of a page finds its handler', () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const folder = mkdtempSync(join(tmpdir(), 'registrars-'))
  const index = openIndexDatabase(join(folder, 'yorv.db'))
  const served = new Set<string>(OF_THE_START)
  const serve = (name: string) => {
    if (served.has(name)) throw new Error(`'${name}' is served twice`)
    served.add(name)
  }
  const nothing = () => undefined
  const context = {
    channels: { handle: serve, listen: serve },
    desktop: fakeDesktop(),
    index,
    settings: createSettingsStore({ folder, keystore: fakeDesktop().keystore }),
    settingsSync: { settingsSaved: nothing, seed: nothing },
    dataFolder: folder,
    platformDataFolder: folder,
    programFolder: folder,
    indexing: {},
    digest: {},
    attribution: {},
    watcher: {},
    windows: {},
    protection: {},
    getPreference: index.getPreference,
    setPreference: index.setPreference,
    getVaultPath: () => null,
  } as unknown as Context
  for (const register of registrars) register(context)

  const { connector, ...members } = bridgeTable
  const asked = [...Object.values(members), ...Object.values(connector)].filter(({ kind }) => kind !== 'event')
  const unserved = asked.map(({ channel }) => channel).filter((channel) => !served.has(channel))
  index.getDb().close()
  rmSync(folder, { recursive: true })
  expect(unserved).toEqual([])
})
