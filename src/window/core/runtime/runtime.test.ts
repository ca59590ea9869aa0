import { afterEach, expect, test, vi } from 'vitest'
import { getRuntime } from '../context/index.ts'
import { createVaultFsDriver, type FsDriver } from './index.ts'

afterEach(() => vi.unstubAllGlobals())

test('without a bridge everything can be built, and fails when it is used', async () => {
  vi.stubGlobal('window', {})
  const { adapters, preferences, vaults } = getRuntime()
  await expect(adapters.fs.readFile('/v/a.md')).rejects.toThrow('not available')
  expect([await preferences.index([]), vaults.show(), getRuntime().adapters === adapters]).toEqual([{}, null, true])
})

test('hooks follow the changes of files, and only those around a rename can fail it', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const calls: string[] = []
  const inner = {
    writeFile: async () => {},
    exists: async (path: string) => path !== 'free',
    isSameFile: async (path: string, other: string) => path.toLowerCase() === other.toLowerCase(),
    rename: async (from: string, to: string) => void calls.push(`${from} to ${to}`),
  } as unknown as FsDriver
  const files = createVaultFsDriver(inner, {
    fileInfo: (path) => `info of ${path}`,
    afterWrite: async (path, info) => {
      calls.push(`wrote ${path}, ${info}`)
      throw new Error('no room')
    },
    beforeRename: (path) => {
      if (path === 'held') throw new Error('held')
    },
    renameFailed: (path) => void calls.push(`failed ${path}`),
  })
  const outcome = (work: Promise<void>) =>
    work.then(
      () => 'done',
      (error: Error) => error.message,
    )
  expect([
    await outcome(files.writeFile('a', 'x')),
    await outcome(files.rename('a', 'A')),
    await outcome(files.rename('a', 'free')),
    await outcome(files.rename('a', 'b')),
    await outcome(files.rename('held', 'free')),
  ]).toEqual(['done', 'done', 'done', 'Rename target already exists.', 'held'])
  expect(calls).toEqual(['wrote a, info of a', 'a to A', 'a to free', 'failed a'])
  expect([log.mock.calls.map(([text]) => text), 'writeFileBytes' in files]).toEqual([
    ['[VaultFsDriver] mutation hook failed:'],
    false,
  ])
  log.mockRestore()
})
