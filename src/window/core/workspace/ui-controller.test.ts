import { expect, test, vi } from 'vitest'
import { createUiStore, uiStore } from './ui-store.ts'
import { createShellController } from '../platform/shell-controller.ts'
import type { TextStorage } from '../platform/text-storage.ts'
import { createUiController } from './ui-controller.ts'

function start(texts: Record<string, string> = {}) {
  const log: unknown[][] = []
  const store = createUiStore()
  const uiPreferenceStorage: TextStorage = {
    get: (key) => texts[key] ?? null,
    set: (key, value) => ((texts[key] = value), true),
  }
  const controller = createUiController({
    store,
    uiPreferenceStorage,
    persistPreference: (key, value) => void log.push([key, value]),
    setFullScreen: (on) => void log.push(['full screen', on]),
    track: (...event) => (log.push(event), true),
  })
  return { log, store, controller }
}

test('what is kept of the layout is what the store accepted', () => {
  const { log, store, controller } = start()
  controller.setFileTreeHeight(50)
  controller.toggleSidebar()
  controller.toggleZenMode()
  controller.toggleRawMode()
  controller.togglePreviewMode()
  store.getState().setSidebarWidth(900)
  expect(log).toEqual([
    ['fileTreeHeight', '100'],
    ['sidebarCollapsed', 'false'],
    ['full screen', true],
    ['zen_mode_toggled', { enabled: true }],
    ['rawMode', 'true'],
    ['raw_mode_toggled', { enabled: true }],
    ['rawMode', 'false'],
    ['preview_mode_toggled', { enabled: true }],
  ])
  expect(store.getState()).toMatchObject({ rawMode: false, previewMode: true, sidebarWidth: 480 })
})

test('a toast stays its own time, and longer with a button', () => {
  vi.useFakeTimers()
  const { store, controller } = start()
  const shown = () => store.getState().toast?.message
  controller.showToast('one', 'success')
  vi.advanceTimersByTime(2000)
  controller.showToast('two', 'error')
  vi.advanceTimersByTime(2900)
  expect(shown()).toBe('two')
  vi.advanceTimersByTime(200)
  expect(shown()).toBeUndefined()
  controller.showToast('three', 'warning', { label: 'Undo', onPress: () => {} })
  vi.advanceTimersByTime(7900)
  expect(shown()).toBe('three')
  vi.useRealTimers()
  const denied = "EACCES: permission denied, open '/vault/It's.md'"
  controller.showToast(denied, 'error')
  expect(shown()).toBe('Permission denied')
  controller.showToast(`Not saved: ${denied}`, 'error')
  expect(shown()).toBe('Not saved: permission denied')
})

test.each([
  [undefined, false],
  ['{"right":1,"bottom":"2"}', false],
  ['{broken', false],
  ['{"right":1,"bottom":2}', true],
])('a stored button position %s counts: %s', (text, counts) => {
  const fallback = { right: 9, bottom: 9 }
  const { controller } = start(text ? { 'yorv.fab.position': text } : {})
  expect(controller.loadMobileFabPosition(fallback)).toEqual(counts ? { right: 1, bottom: 2 } : fallback)
})

test('an address that no program opens is named', async () => {
  const shell = createShellController({ adapter: { openExternal: async (url) => url === 'https://x.org' } })
  for (const url of ['https://x.org', 'tel:1', 'https://x.org']) shell.openExternal(url)
  await vi.waitFor(() => expect(uiStore.getState().toast?.message).toBe('Could not open "tel:1"'))
})

test('without a desktop, menus are left to the page', async () => {
  const calls: unknown[][] = []
  const without = createShellController({ adapter: {} })
  const shell = createShellController({
    getAdapter: () => ({
      showContextMenu: async (...args) => void calls.push(args),
      showConfirmDialog: async () => 1,
      changeLanguage: (code) => void calls.push([code]),
    }),
  })
  const question = { title: 'Delete Item', message: '' }
  expect([
    without.showContextMenu('/v/a', false),
    without.onOpenSettings(() => {})(),
    await without.showConfirmDialog(question),
  ]).toEqual([false, undefined, null])
  expect([
    shell.showContextMenu('/v/a', true, 'locked'),
    shell.changeLanguage('fr'),
    await shell.showConfirmDialog(question),
  ]).toEqual([true, true, 1])
  expect(calls).toEqual([['/v/a', true, 'locked'], ['fr']])
})
