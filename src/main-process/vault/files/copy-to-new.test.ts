import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { importIntoVault } from '../notes/index.ts'
import { endCopies } from './copy-to-new.ts'
import { createLockedFileApi } from './local-file-system.ts'

/** Runs before each piece of a file that is copied. */
const copying = vi.hoisted(() => ({ piece: () => {} }))
vi.mock(import('../../shell/save-pages.ts'), async (original) => ({
  ...(await original()),
  countWrite: () => copying.piece(),
}))
// Some disks would need no time for the copy.
vi.mock(import('node:fs/promises'), async (original) => ({
  ...(await original()),
  copyFile: () => Promise.reject(new Error('ENOTSUP')),
}))

test('a film that is still being copied when the program ends leaves nothing in the vault', async () => {
  const vault = tempFolder()
  const film = join(tempFolder(), 'film.mkv')
  writeFileSync(film, Buffer.alloc(5_000_000))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let pieces = 0
  let left: string[] = []
  copying.piece = () => {
    if (++pieces !== 4) return
    left = readdirSync(vault)
    endCopies()
  }
  expect(await importIntoVault(createLockedFileApi(), film, vault)).toMatchObject({ success: false })
  expect([left.length, readdirSync(vault), existsSync(film)]).toEqual([1, [], true])
})
