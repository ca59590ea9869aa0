import { afterEach, expect, test, vi } from 'vitest'
import type { AppBridge } from '#shared/channels/index.ts'
import { appStore, createAppStore } from './app-store.ts'
import { createBookmarksController } from './bookmarks-controller.ts'
import { copyToClipboard, readClipboard } from '../platform/clipboard.ts'
import { createNavigationController } from './navigation-controller.ts'
import { protectedFilesService } from '../notes/protected-files-service.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test.each([
  [null, []],
  ['{"a":1}', []],
  ['[1,"/v/a.md"]', ['/v/a.md']],
  ['[broken', ['old']],
])('stored bookmarks %s', async (stored, expected) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = createAppStore()
  store.setState({ bookmarks: ['old'] })
  await createBookmarksController({ store, loadPreference: async () => stored }).load()
  expect(store.getState().bookmarks).toEqual(expected)
})

test('bookmarks are written in the order of the clicks, also after a failure', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const written: string[] = []
  const store = createAppStore()
  const controller = createBookmarksController({
    store,
    loadPreference: async () => written.at(-1) ?? null,
    async persistPreference(_key, text) {
      await new Promise((resolve) => setTimeout(resolve, written.length ? 1 : 5))
      written.push(text)
      if (written.length === 1) throw new Error('busy')
    },
  })
  await Promise.all([controller.toggle('a'), controller.toggle('b'), controller.toggle('a')])
  expect(written).toEqual(['["a"]', '["a","b"]', '["b"]'])
})

test('the dashboard opens over no split and no tab, and a list of notes opens the sidebar', () => {
  const store = createAppStore()
  const collapsed: boolean[] = []
  const controller = createNavigationController({
    appStore: store,
    setSidebarCollapsed: (flag) => collapsed.push(flag),
  })
  store.getState().openNote('/v/a.md')
  store.getState().toggleSplitView()
  controller.openDashboard()
  expect(store.getState()).toMatchObject({ currentView: 'files', activeTabId: null, splitView: { enabled: false } })
  controller.setCurrentView('lifecycle:idle')
  controller.openKanbanManager()
  controller.returnToPrevious()
  expect([store.getState().currentView, collapsed]).toEqual(['files', [false]])
})

test('without any clipboard nothing is thrown', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.stubGlobal('navigator', {})
  expect([await copyToClipboard('x'), await readClipboard(), warn.mock.calls.length]).toEqual([false, '', 1])
})

test('the workspace knows which folders are open', async () => {
  expect(await protectedFilesService.unlockWithPassword('/v/a', 'x')).toMatchObject({ success: false })
  const appBridge: Partial<AppBridge> = {
    accessProtectedPath: async () => ({
      success: true,
      rootPath: '/v/Secret',
      kind: 'folder',
      formatVersion: 2,
      converted: false,
    }),
    protectPath: async ({ sourcePath }) => ({
      success: true,
      path: `${sourcePath}.yorv-lock`,
      syncReplacement: { createdPaths: [], deletedPaths: [] },
    }),
    closeProtectedPath: async () => ({ success: true }),
  }
  vi.stubGlobal('window', { appBridge })
  await protectedFilesService.unlockWithPassword('/v/Secret/a.md.yorv-lock', 'x')
  expect([protectedFilesService.isUnlocked('/v/Secret/b'), protectedFilesService.isUnlocked('/v/Secrets')]).toEqual([
    true,
    false,
  ])
  appStore.getState().openNote('/v/plain.md')
  await protectedFilesService.protect('/v/plain.md', 'password', [])
  expect(appStore.getState().tabs).toEqual([])
})
