import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openIndexDatabase } from '#main/database/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'

function expectFailedStart(data: string) {
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, '../dist/main/main.js')], {
    // On a display it would wait until its message is closed.
    env: { ...process.env, DISPLAY: '', HOME: data, YORV_TEST_USER_DATA_PATH: data },
    encoding: 'utf8',
    timeout: 60_000,
  })
  expect({ status, stderr }).toEqual({ status: 1, stderr: expect.stringContaining('[Main] Yorv could not start:') })
}

test('a program that cannot open its index says so and ends', () => {
  const data = tempFolder()
  mkdirSync(join(data, 'yorv.db'))
  expectFailedStart(data)
})

test('an index that is damaged where each start reads it lets only one start fail', () => {
  const data = tempFolder()
  const file = join(data, 'yorv.db')
  const index = openIndexDatabase(file)
  index.setPreference('vaultPath', '/v')
  index.getDb().close()
  const bytes = readFileSync(file)
  const page = Math.floor(bytes.lastIndexOf('vaultPath') / 4096)
  writeFileSync(file, bytes.fill(0xff, page * 4096, (page + 1) * 4096))
  expectFailedStart(data)

  const renewed = openIndexDatabase(file)
  expect(renewed.getPreference('vaultPath')).toBe('/v')
  renewed.getDb().close()
  expect(readdirSync(data).some((name) => name.startsWith('yorv-damaged'))).toBe(true)
})
