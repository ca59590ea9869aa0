import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createLockedFileApi } from '../../vault/files/index.ts'
import { moveAcrossProtection, type MoveDependencies } from './move-across-protection.ts'

test('only moves that cross the border of a protected folder need its key', async () => {
  const vault = tempFolder()
  const at = (name: string) => join(vault, name)
  for (const name of ['One/folder.yorv-keys', 'Two/folder.yorv-keys', 'One/Sub/a.md.yorv-lock', 'b.md', 'F/c.md']) {
    mkdirSync(dirname(at(name)), { recursive: true })
    writeFileSync(at(name), '')
  }
  const given = {
    files: createLockedFileApi(),
    sessions: { getProtectedRootKey: () => null },
    getVaultPath: () => vault,
    move: async () => ({ success: true, newPath: 'moved' }),
  } as unknown as MoveDependencies
  const move = async (name: string, folder: string) => {
    const result = await moveAcrossProtection(given, at(name), at(folder))
    return result.success ? result.newPath : result.error?.slice(0, 6)
  }
  expect([
    await move('One/Sub/a.md.yorv-lock', 'One'),
    await move('b.md', 'F'),
    await move('One/Sub/a.md.yorv-lock', 'Two'),
    await move('One/Sub/a.md.yorv-lock', '.'),
    await move('b.md', 'One/Sub'),
  ]).toEqual(['moved', 'moved', 'Unlock', 'Unlock', 'Unlock'])
})
