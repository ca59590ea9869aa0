import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'

test('a program that cannot open its index says so and ends', () => {
  const data = mkdtempSync(join(tmpdir(), 'yorv-failed-start-'))
  mkdirSync(join(data, 'yorv.db'))
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, '../dist/main/main.js')], {
    env: { ...process.env, HOME: data, YORV_TEST_USER_DATA_PATH: data },
    encoding: 'utf8',
    timeout: 60_000,
  })
  rmSync(data, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
  expect({ status, stderr }).toEqual({ status: 1, stderr: expect.stringContaining('[Main] Yorv could not start:') })
})
