import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { registerContextMenuHandlers } from './context-menus.ts'
import type { MenuItem } from './menu-template.ts'

type Given = Parameters<typeof registerContextMenuHandlers>[0]

test.each([
  ['a note', ['note.md'], ['a', 'a/in', 'a/in/deep', 'b2', 'b10']],
  ['a folder', ['a/in'], ['Root', 'b2', 'b10']],
  ['the only folders of the vault', ['a', 'b2', 'b10'], undefined],
  ['several in one folder', ['a/x.md', 'a/y.md'], ['Root', 'a/in', 'a/in/deep', 'b2', 'b10']],
  ['several of different folders', ['note.md', 'a/in'], ['Root', 'a', 'b2', 'b10']],
])('%s can be moved to every folder but its own and those inside it', async (_, names, folders) => {
  const vault = tempFolder()
  for (const folder of ['b10', 'a/in/deep', 'b2', '.hidden']) mkdirSync(join(vault, folder), { recursive: true })
  const handlers: Record<string, (page: unknown, ...args: unknown[]) => Promise<void>> = {}
  let shown: MenuItem[] = []
  registerContextMenuHandlers({
    channels: { handle: (name: string, handler: never) => void (handlers[name] = handler) },
    getVaultPath: () => vault,
    translate: (key: string) => (key === 'contextMenu.vaultRoot' ? 'Root' : key),
    popupMenu: (_page: unknown, items: MenuItem[]) => void (shown = items),
  } as unknown as Given)
  const paths = names.map((name) => join(vault, name))
  await (paths.length > 1
    ? handlers['show-multi-context-menu']!({}, paths)
    : handlers['show-context-menu']!({}, paths[0], !names[0]!.endsWith('.md')))
  const submenu = shown.find(({ label }) => /move(Items)?To$/.test(label!))?.submenu as
    | (() => Promise<MenuItem[]>)
    | undefined
  expect((await submenu?.())?.map(({ label }) => label)).toEqual(folders)
})
