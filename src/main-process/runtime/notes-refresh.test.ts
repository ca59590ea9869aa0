import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import type { Statement } from '../database/index.ts'
import type { Context } from './context.ts'
import { registerNotesRefresh } from './notes-refresh.ts'

test('what is no note is passed over, and the notes beside it get their rows', async () => {
  const vault = tempFolder()
  await writeFile(join(vault, 'Note.md'), '')
  await mkdir(join(vault, 'Folder.md'))
  await symlink('Note.md', join(vault, 'Link.md'))
  const outside = tempFolder()
  await writeFile(join(outside, 'Note.md'), '')
  await symlink(outside, join(vault, 'Linked'))

  let refresh: ((page: object, records: object[]) => Promise<void>) | undefined
  const stored: Statement[] = []
  registerNotesRefresh({
    channels: { handle: (_name: string, handle: typeof refresh) => (refresh = handle) },
    getVaultPath: () => vault,
    assertInsideVault() {},
    getDb: () => ({ runBatch: async (statements: Statement[]) => stored.push(...statements) }),
  } as unknown as Context)
  const names = ['Link.md', 'Gone.md', 'Folder.md', 'Note.md/Below.md', 'Linked/Note.md', 'Note.md']
  await refresh!(
    {},
    names.map((name) => ({ path: join(vault, name) })),
  )
  expect(stored.map(({ params }) => params![0])).toEqual([join(vault, 'Note.md')])
})
