import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createLocalFileSystem } from './local-file-system.ts'

/** These stop the program until the disk has sent or taken a text. */
const LONG = vi.hoisted(() => ['readFileSync', 'writeFileSync', 'renameSync'] as const)
const made = vi.hoisted((): string[] => [])
vi.mock(import('node:fs'), async (original) => {
  const fs = { ...(await original()) }
  for (const name of LONG) {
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
    return new Set(made)
  }
  expect(await saveAndRead()).toEqual(new Set())
  disk.isOnNetwork = false
  expect(await saveAndRead()).toEqual(new Set(LONG))
})
