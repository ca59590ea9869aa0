import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { findNetworkPlace } from './path-aliases.ts'

vi.mock(import('./mounts.ts'), async (original) => ({
  ...(await original()),
  isOnNetwork: (path: string) => path.includes('/share'),
}))

test('a path leads to a network disk if a folder in it is a link to one, whether the disk answers or not', () => {
  const folder = tempFolder()
  const at = (path: string) => join(folder, path)
  mkdirSync(at('vault/Work'), { recursive: true })
  symlinkSync(at('share/photos'), at('vault/Photos'))
  symlinkSync('../Photos', at('vault/Work/Pictures'))
  const found = ['vault/Photos/2026/a.png', 'vault/Work/Pictures/b.png', 'vault/Work/c.md']
  expect(found.map((path) => findNetworkPlace(at(path)))).toEqual([
    at('share/photos/2026/a.png'),
    at('share/photos/b.png'),
    null,
  ])
})
