import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { showFailedStart } from './failed-start.ts'

const isShown = (title: string) => {
  try {
    return execFileSync('xdotool', ['search', '--name', title], { encoding: 'utf8' }) !== ''
  } catch {
    return false
  }
}

test.each([
  ['a full disk', 'SQLITE_IOERR_SHMSIZE', 'The disk is full'],
  ['a damaged index', 'SQLITE_CORRUPT', 'The index is damaged'],
  ['anything else', 'SQLITE_CANTOPEN', 'Yorv could not start'],
])('a window tells of %s, and nothing stays behind', async (_case, code, title) => {
  const folder = tempFolder()
  vi.stubEnv('TMPDIR', folder)
  vi.stubEnv('YORV_TEST_USER_DATA_PATH', folder)
  const profiles = () => readdirSync(folder).filter((name) => name.startsWith('yorv-'))
  let end!: () => void
  const shown = showFailedStart(Object.assign(new Error('<b>'), { code }), new Promise((resolve) => (end = resolve)))
  await expect.poll(() => isShown(title), { timeout: 20_000 }).toBe(true)
  expect(profiles()).toHaveLength(1)
  end()
  await shown
  expect(profiles()).toEqual([])
  vi.unstubAllEnvs()
})
