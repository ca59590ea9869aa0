import { spawnSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'

test('a program that cannot open its index says so and ends', () => {
  const data = tempFolder()
  mkdirSync(join(data, 'yorv.db'))
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, '../dist/main/main.js')], {
    // On a display it would wait until its message is closed.
    env: { ...process.env, DISPLAY: '', HOME: data, YORV_TEST_USER_DATA_PATH: data },
    encoding: 'utf8',
    timeout: 60_000,
  })
  expect({ status, stderr }).toEqual({ status: 1, stderr: expect.stringContaining('[Main] Yorv could not start:') })
})
