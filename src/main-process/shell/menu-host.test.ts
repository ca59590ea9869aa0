import { expect, test, vi } from 'vitest'
import type { Page } from '../channels/index.ts'
import { createMenuHost } from './menu-host.ts'

const page = () => ({ tellBridge() {} }) as unknown as Page

test('a submenu that takes long is put together once it opens, and its items can be chosen', async () => {
  const menus = createMenuHost()
  const submenu = vi.fn(async () => [{ label: 'Folder', click: () => chosen.push('folder') }])
  const chosen: unknown[] = []
  const [one, two] = [page(), page()]
  menus.popupMenu(one, [{ label: 'Plain' }, { label: 'Move to', submenu }])
  expect([await menus.loadSubmenu(one, '0'), await menus.loadSubmenu(two, '1')]).toEqual([[], []])
  expect(submenu).not.toHaveBeenCalled()
  const [folder] = await menus.loadSubmenu(one, '1')
  menus.chooseMenuItem(one, folder!.id)
  expect([folder!.label, chosen]).toEqual(['Folder', ['folder']])
})

test('the menu bar answers again and again, to whoever chose, and a menu at the pointer once', () => {
  const menus = createMenuHost()
  const chosen: unknown[] = []
  const [one, two] = [page(), page()]
  const [file] = menus.describeApplicationMenu([
    { label: 'File', submenu: [{ click: () => chosen.push(menus.choosingPage()) }] },
  ])
  const id = file!.submenu![0]!.id
  menus.popupMenu(one, [{ click: () => chosen.push('popup') }])
  for (const from of [two, one, two]) menus.chooseMenuItem(from, id)
  menus.chooseMenuItem(one, '0')
  menus.chooseMenuItem(one, '0')
  expect(chosen).toEqual([two, one, two, 'popup'])
  expect(menus.choosingPage()).toBe(null)
})
