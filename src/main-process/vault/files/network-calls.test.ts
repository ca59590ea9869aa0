import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createLocalFileSystem } from './local-file-system.ts'
import { createRootFileAccess } from './root-file-access.ts'

/** These stop the program until the disk has sent or taken a text. */
const LONG = vi.hoisted(() => ['readFileSync', 'writeFileSync', 'renameSync'] as const)
/** Sync makes these for each file or folder, so a disk most likely falls silent in one of them. */
const MANY = vi.hoisted(() => ['opendirSync', 'lstatSync', 'openSync', 'readSync', 'closeSync'] as const)
const made = vi.hoisted((): string[] => [])
vi.mock(import('node:fs'), async (original) => {
  const fs = { ...(await original()) }
  for (const name of [...LONG, ...MANY]) {
    const call = fs[name] as (...given: unknown[]) => unknown
    const recorded = (...given: unknown[]) => {
      if (!String(given[0]).startsWith('/proc/')) made.push(name)
      return call(...given)
    }
    Object.assign(fs, { [name]: recorded })
  }
  return fs
})
const disk = vi.hoisted(() => ({ isOnNetwork: true }))
vi.mock(import('./mounts.ts'), async (original) => ({ ...(await original()), isOnNetwork: () => disk.isOnNetwork }))

test('the program goes on while a network disk takes long to save or read a note', async () => {
  const files = createLocalFileSystem()
  const note = join(tempFolder(), 'Plan.md')
  const saveAndRead = async () => {
    made.length = 0
    for (const text of ['heron', 'ibis']) {
      await files.writeFile(note, text)
      expect(await files.readFile(note)).toBe(text)
    }
    return LONG.filter((name) => made.includes(name))
  }
  expect(await saveAndRead()).toEqual([])
  disk.isOnNetwork = false
  expect(await saveAndRead()).toEqual(LONG)
})

test.each([
  ['lists a folder', ['opendirSync', 'lstatSync'], ''],
  ['reads a file', ['openSync', 'readSync', 'closeSync'], 'Plan.md'],
])('the program goes on if a network disk falls silent while sync %s', async (_name, calls, name) => {
  const folder = tempFolder()
  writeFileSync(join(folder, 'Plan.md'), 'heron')
  const files = createRootFileAccess(folder, { maxReadBytes: 100, maxDirectoryEntries: 10 }, 'owned')
  const look = async () => {
    made.length = 0
    await (name ? files.hashStableFile!(join(folder, name)) : files.readdir(folder))
    return calls.filter((call) => made.includes(call))
  }
  disk.isOnNetwork = true
  expect(await look()).toEqual([])
  disk.isOnNetwork = false
  expect(await look()).toEqual(calls)
})
