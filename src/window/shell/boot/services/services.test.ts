import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { appStore } from '#core/workspace/index.ts'
import { createMarkdownQueue, OpenExternalMarkdownService } from './external-markdown.ts'
import { tidyWhenUnused } from './when-unused.ts'
import { createSessionSaveScheduler } from './session-autosave.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.each([
  ['inside', 'linux', '/notes/a.md', '/notes/', ['open /notes/a.md', 'current']],
  ['elsewhere', 'linux', '/other/b.md', '/notes', ['switch /other for /other/b.md', 'open /other/b.md', 'switched']],
  [
    'in a folder that only begins alike',
    'linux',
    '/notes2/b.md',
    '/notes',
    ['switch /notes2 for /notes2/b.md', 'open /notes2/b.md', 'switched'],
  ],
  ['at the root', 'linux', '/b.md', '/notes', ['switch / for /b.md', 'open /b.md', 'switched']],
  ['inside, in other letters', 'win32', 'C:\\Notes\\a.md', 'c:/notes/', ['open C:\\Notes\\a.md', 'current']],
  ['in a drive', 'win32', 'D:\\a.md', 'C:\\Notes', ['switch D:\\ for D:\\a.md', 'open D:\\a.md', 'switched']],
  ['a folder', 'linux', '/other', '/notes', ['switch /other', 'switched']],
  ['without a vault', 'linux', '/other/b.md', null, ['switch /other for /other/b.md', 'open /other/b.md', 'switched']],
  [
    'in another known vault',
    'linux',
    '/work/Plans/Old/b.md',
    '/notes',
    ['switch /work/Plans', 'open /work/Plans/Old/b.md', 'switched'],
  ],
  ['a folder in another known vault', 'linux', '/work/Old', '/notes', ['switch /work', 'switched']],
  ['while the vault may not be left', 'linux', '/busy/b.md', '/notes', ['switch /busy for /busy/b.md']],
  ['nowhere', 'linux', 'b.md', '/notes', ['Yorv could not determine the folder for that Markdown file.']],
])('a file handed over %s', async (_name, platform, path, vault, expected) => {
  const done: string[] = []
  let open = vault
  await OpenExternalMarkdownService.call([path], {
    getVaultPath: () => open,
    getRecentVaults: () => ['/notes', '/work', '/work/Plans'],
    async switchVault(folder, { forNote } = {}) {
      done.push(`switch ${folder}${forNote ? ` for ${forNote}` : ''}`)
      if (folder !== '/busy') open = folder
    },
    openNote: (note) => done.push(`open ${note}`),
    trackOpened: (action) => done.push(action),
    showError: (message) => done.push(message),
    platform,
  })
  expect(done).toEqual(expected)
})

test('files wait for the window, and those that come meanwhile go together', async () => {
  const batches: string[][] = []
  const queue = createMarkdownQueue(async (paths) => {
    batches.push(paths)
    if (paths.includes('a')) queue.add(['c'])
  })
  queue.add(['a'])
  queue.add(['b'])
  expect(batches).toEqual([])
  queue.setBlocked(false)
  await vi.runAllTimersAsync()
  expect(batches).toEqual([['a', 'b'], ['c']])
})

test('a burst of changed tabs is written once, and a stopped save not at all', async () => {
  const saved: string[] = []
  const preferences = { set: async (key: string) => saved.push(key) }
  const autosave = createSessionSaveScheduler({ store: appStore, preferences })
  autosave.start()
  for (let count = 0; count < 10; count++) appStore.getState().openNewTab()
  appStore.getState().setHasChanges(true)
  await vi.advanceTimersByTimeAsync(150)
  expect(saved).toEqual(['session'])
  appStore.getState().openNewTab()
  autosave.stop()
  await vi.advanceTimersByTimeAsync(150)
  expect(saved).toHaveLength(1)
})

test('memory is given back once nobody uses the window, and never under the hands of a writer', () => {
  const page = new EventTarget()
  const gc = vi.fn()
  const tidyIndex = vi.fn(async () => {})
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  vi.stubGlobal('window', { gc, appBridge: { tidyIndex } })
  tidyWhenUnused()
  for (let count = 0; count < 20; count++) {
    vi.advanceTimersByTime(50_000)
    page.dispatchEvent(new Event('keydown'))
  }
  expect(gc).not.toHaveBeenCalled()
  vi.advanceTimersByTime(10 * 60_000)
  expect([gc.mock.calls.length, tidyIndex.mock.calls.length]).toEqual([1, 1])
})
