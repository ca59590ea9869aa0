import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, rmSync, statSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { sameSyncRoot } from '#shared/sync/binding/index.ts'
import { inspectSyncRoot } from '../files/index.ts'
import { allocateBackupName } from './backup-names.ts'
import { createWeeklyVaultBackup, type VaultBackupOptions } from './create-weekly-vault-backup.ts'

const HOUR = 3_600_000
const base = tempFolder()
const vault = join(base, 'vault')
const folder = join(vault, '.yorv/backups')

let time: number
let preferences: Map<string, string>
let warned: ReturnType<typeof vi.spyOn>

const backup = (path = vault, more: Partial<VaultBackupOptions> = {}) =>
  createWeeklyVaultBackup(path, {
    getPreference: (key) => preferences.get(key) ?? null,
    setPreference: (key, value) => void preferences.set(key, value),
    now: () => new Date(time),
    ...more,
  })

beforeEach(() => {
  rmSync(base, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(vault, 'a.md'), 'a')
  symlinkSync('vault', join(base, 'link'))
  time = Date.parse('2026-03-07T09:15:02.123Z')
  preferences = new Map()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => vi.restoreAllMocks())
afterAll(() => rmSync(base, { recursive: true, force: true }))

test("packs the vault without its backups and the disk's own folder, once for two requests by different ways", async () => {
  mkdirSync(join(vault, 'lost+found'))
  writeFileSync(join(folder, '.vault-backup-crashed.partial'), 'half')
  await Promise.all([backup(), backup(join(base, 'link'))])
  const names = readdirSync(folder)
  expect(names).toEqual([expect.stringMatching(/^vault-backup-2026-03-07T09-15-02-123Z-[0-9a-f-]{36}\.tar\.gz$/)])
  expect(statSync(join(folder, names[0]!)).mode & 0o777).toBe(0o600)
  const packed = execFileSync('tar', ['-tzf', join(folder, names[0]!)], { encoding: 'utf8' })
    .trim()
    .split('\n')
  expect(packed.sort()).toEqual(['./', './.yorv/', './a.md', '.yorv/from-backup'])
})

test('is due after seven days or when the clock went back, and keeps the newest two', async () => {
  const count = async (hours: number) => {
    time += hours * HOUR
    await backup()
    return readdirSync(folder).length
  }
  expect([await count(0), await count(7 * 24 - 1), await count(1), await count(7 * 24)]).toEqual([1, 1, 2, 2])
  const newest = readdirSync(folder).sort().at(-1)
  await count(-24)
  expect([preferences.size, [...preferences.values()][0]]).toEqual([1, new Date(time).toISOString()])
  expect(readdirSync(folder)).toContain(newest)
  // Both others have later dates now.
  expect(await count(-60 * 24)).toBe(2)
  expect(readdirSync(folder).join()).toContain(new Date(time).toISOString().slice(0, 10))
})

test('a note that is saved meanwhile does not cost the backup', async () => {
  mkdirSync(join(base, 'bin'))
  const path = process.env.PATH
  writeFileSync(join(base, 'bin/tar'), `#!/bin/sh\nPATH='${path}' tar "$@"\nexit 1`, { mode: 0o755 })
  vi.stubEnv('PATH', `${join(base, 'bin')}:${path}`)
  await backup()
  vi.unstubAllEnvs()
  expect([readdirSync(folder).length, preferences.size]).toEqual([1, 1])
})

test.each([
  ['an archive program that fails', { archive: () => Promise.reject(new Error('tar')) }],
  ['an empty archive', { archive: async () => [] }],
  ['an id with other characters', { createId: () => '../x' }],
])('%s leaves nothing behind and does not fail the caller', async (_name, more) => {
  await backup(vault, more)
  expect([readdirSync(folder), preferences.size, warned.mock.calls]).toEqual([
    [],
    0,
    [['[backup] vault backup failed']],
  ])
})

test('a vault that takes too long is packed without its large files, which is told once', async () => {
  mkdirSync(join(vault, 'Films'))
  for (const name of ['Films/*.mp4', 'Films/short.mp4']) writeFileSync(join(vault, name), '')
  truncateSync(join(vault, 'Films/*.mp4'), 11 << 20)
  const onLeftOut = vi.fn()
  await backup(vault, { longestRun: 1, onLeftOut })
  time += 7 * 24 * HOUR
  await backup(vault, { longestRun: 1, onLeftOut })
  const packed = execFileSync('tar', ['-tzf', join(folder, readdirSync(folder).sort().at(-1)!)], { encoding: 'utf8' })
  expect(packed.match(/[^/]+\.(?:mp4|md)$/gm)?.sort()).toEqual(['a.md', 'short.mp4'])
  expect(onLeftOut.mock.calls).toEqual([[['./Films/*.mp4']]])
})

test('a folder into which a backup was unpacked is another one for sync, also the next time', async () => {
  const unpack = () => {
    const newest = readdirSync(folder).sort().at(-1)!
    execFileSync('tar', ['-xzf', join(folder, newest), '-C', vault])
    return inspectSyncRoot(vault)
  }
  const roots = [await inspectSyncRoot(vault)]
  await backup()
  roots.push(await inspectSyncRoot(vault), await unpack())
  time += 7 * 24 * HOUR
  await backup()
  roots.push(await inspectSyncRoot(vault), await unpack(), await unpack())
  expect(roots.map((root) => roots.findIndex((other) => sameSyncRoot(root, other)))).toEqual([0, 0, 2, 2, 4, 5])
})

test('gives up when 32 names are taken', () => {
  writeFileSync(join(folder, 'vault-backup-now-1.tar.gz'), '')
  const createId = vi.fn(() => '1')
  expect(() => allocateBackupName(folder, 'now', createId)).toThrow('Could not allocate a unique backup name')
  expect([createId.mock.calls.length, readdirSync(folder)]).toEqual([32, ['vault-backup-now-1.tar.gz']])
})
