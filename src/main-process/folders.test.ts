import { chmodSync, mkdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { openDataFolder } from './folders.ts'

afterEach(() => vi.unstubAllEnvs())

test.each(['new', 'open to all'])('nobody else reads the data folder: %s', (state) => {
  const folder = join(tempFolder(), 'data')
  vi.stubEnv('YORV_TEST_USER_DATA_PATH', folder)
  if (state !== 'new') {
    mkdirSync(folder)
    writeFileSync(join(folder, 'yorv.db'), '')
    for (const path of [folder, join(folder, 'yorv.db')]) chmodSync(path, 0o755)
  }
  openDataFolder()
  const modeOf = (path: string) => statSync(path).mode & 0o077
  expect([modeOf(folder), modeOf(join(folder, 'yorv.db'))]).toEqual([0, 0])
})
