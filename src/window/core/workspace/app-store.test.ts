import { afterEach, expect, test, vi, onTestFinished } from 'vitest'
import type { AudioRecording } from '#shared/channels/attachments.ts'
import { fileAt } from '../note-files/known-files.ts'
import { noteRecords } from '../note-files/note-records.ts'
import { openEditorRegistry } from '../note-files/open-editor-registry.ts'
import { appStore, createAppStore } from './app-store.ts'
import { editorPanelsStore } from './editor-panels-store.ts'
import { recordingStatusStore } from './recording-status-store.ts'
import { shownTabOf } from './tab-changes.ts'
import { readDroppedNotePath } from './tab-drag.ts'
import { setUnsaved } from './unsaved-notes.ts'

afterEach(() => vi.unstubAllGlobals())

test('views are remembered to go back to, except between the lists of one life cycle', () => {
  const store = createAppStore()
  const state = store.getState
  store.setState({ activeTag: 'x' })
  for (const view of ['lifecycle:inbox', 'lifecycle:idle', 'tasks', 'tasks', 'chat'] as const)
    state().setCurrentView(view)
  expect([state().viewStack, state().activeTag]).toEqual([['files', 'lifecycle:idle', 'tasks'], null])
  state().openNote('/v/a.md')
  expect([state().viewStack.at(-1), state().currentView]).toEqual(['chat', 'files'])
  expect([state().goBackInViewStack(), state().currentView]).toEqual([true, 'chat'])
  for (let count = 0; count < 20; count++) {
    state().setCurrentView('tasks')
    state().setCurrentView('chat')
  }
  expect(state().viewStack).toHaveLength(30)
})

test('returning never shows a tab that was closed meanwhile', () => {
  const state = createAppStore().getState
  state().openNote('/v/a.md')
  state().openNote('/v/b.md', true)
  state().openKanbanBoard('/v/board.md')
  state().closeTab(state().tabs[1]!.id)
  state().returnToPrevious()
  expect([state().currentView, state().activeTabId]).toEqual(['files', state().tabs[0]!.id])
})

test('the tab of a board on the screen is the one that is closed, and the next tab is shown', () => {
  const state = createAppStore().getState
  state().openNote('/v/a.md')
  state().openNote('/v/board.md', true)
  state().openKanbanBoard('/v/board.md')
  expect(shownTabOf(state())?.path).toBe('/v/board.md')
  state().closeTab(shownTabOf(state())!.id)
  expect([state().currentView, shownTabOf(state())?.path]).toEqual(['files', '/v/a.md'])
})

test('a note that is saved after it was left no longer counts as unsaved', () => {
  const state = appStore.getState
  state().openNote('/v/a.md')
  setUnsaved('/v/a.md', true)
  expect(state().hasChanges).toBe(true)
  state().openNote('/v/b.md')
  setUnsaved('/v/a.md', false)
  expect(state().hasChanges).toBe(false)
})

test('recent vaults are five, the newest first and each once', () => {
  const state = createAppStore().getState
  for (const vault of ['/a', '/b', '/c', '/a', '/d', '/e', '/f']) state().setVaultPath(vault)
  expect(state().recentVaults).toEqual(['/f', '/e', '/d', '/a', '/c'])
})

test('a renamed folder takes along all that points into it', () => {
  const store = createAppStore()
  const state = store.getState
  const paths = ['/v/Work/a.md', '/v/Workshop/b.md', '/v/Work/Plan.excalidraw.md', '/v/Job/a.md']
  store.setState({
    notes: [
      { ...noteRecords.fromPath('/v/Work'), isDirectory: true },
      ...paths.map((path) => noteRecords.fromPath(path)),
    ],
    bookmarks: ['/v/Work/a.md', '/v/Workshop/b.md'],
    activeKanbanBoardPath: '/v/Work/a.md',
  })
  state().openNote('/v/Work/a.md')
  state().openNote('/v/Workshop/b.md')
  const link = { source_path: '/v/Work/a.md', target_name: 'b', context: '[[b]]', line_number: 1 }
  editorPanelsStore.getState().setBacklinksData({ backlinks: [link], count: 1, unlinkedMentions: [link] })
  state().renameOpenNotes([{ from: '/v/Work', to: '/v/Job' }])
  expect(state().notes.map(({ path, name }) => [path, name])).toEqual([
    ['/v/Job', 'Job'],
    ['/v/Job/a.md', 'a'],
    ['/v/Workshop/b.md', 'b.md'],
    ['/v/Job/Plan.excalidraw.md', 'Plan'],
  ])
  expect([state().tabs[0]!.history, state().bookmarks, state().activeKanbanBoardPath]).toEqual([
    ['/v/Job/a.md', '/v/Workshop/b.md'],
    ['/v/Job/a.md', '/v/Workshop/b.md'],
    '/v/Job/a.md',
  ])
  const { backlinks, unlinkedMentions } = editorPanelsStore.getState().backlinksPanel
  expect([...backlinks, ...unlinkedMentions].map((row) => row.source.path)).toEqual(['/v/Job/a.md', '/v/Job/a.md'])
})

test('a note locks its whole protected folder, whose key is dropped after its last text was saved', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  vi.spyOn(console, 'error').mockImplementationOnce(() => {})
  const log: string[] = []
  vi.stubGlobal('window', {
    appBridge: { closeProtectedPath: async (path: string) => void log.push(`locked ${path}`) },
  })
  const store = createAppStore()
  const state = store.getState
  const remove = openEditorRegistry.register({
    path: () => '/v/Secret/a.md.yorv-lock',
    pause: () => {},
    rename: () => {},
    async flush(accepts) {
      if (!accepts('/v/Secret/a.md.yorv-lock')) return
      log.push(`saving with ${state().tabs.length} tabs`)
      await new Promise((resolve) => setTimeout(resolve, 5))
      if (log.length === 1) throw new Error('The disk is full')
      // Another program has moved the folder.
      openEditorRegistry.rename([{ from: '/v/Secret', to: '/v/Moved' }])
      log.push('saved')
    },
  })
  store.setState({ notes: [noteRecords.fromPath('/v/Secret/a.md.yorv-lock', 'my secret')] })
  state().unlockProtectedRoot('\\v\\Secret')
  state().openNote('/v/open.md')
  state().openNote('/v/Secret/a.md.yorv-lock', true)
  expect(state().lockProtectedRoot('/v/Secret/b.md.yorv-lock')).toBe('/v/Secret')
  expect([state().tabs.length, state().activeTabId, state().unlockedProtectedRoots, state().notes[0]!.content]).toEqual(
    [1, state().tabs[0]!.id, [], ''],
  )
  await vi.advanceTimersByTimeAsync(10_000)
  expect(log).toEqual(['saving with 2 tabs', 'saving with 1 tabs', 'saved', 'locked /v/Moved'])
  remove()
})

test('another view stays when an open note behind it is locked', () => {
  vi.stubGlobal('window', {})
  const store = createAppStore()
  for (const path of ['/v/open.md', '/v/Secret/a.md']) store.getState().openNote(path, true)
  store.setState({ activeTabId: null, currentView: 'kanban-manager' })
  store.getState().lockProtectedRoot('/v/Secret')
  expect([store.getState().tabs.length, store.getState().activeTabId]).toEqual([1, null])
})

test('only a protected note that was unlocked by itself is locked with its tab', async () => {
  const locked: string[] = []
  vi.stubGlobal('window', { appBridge: { closeProtectedPath: async (path: string) => void locked.push(path) } })
  const state = createAppStore().getState
  state().setUnlockedProtectedRoots(['/v/Secret', '/v/own.md.yorv-lock', '\\v\\Secret'])
  for (const path of ['/v/Secret/a.md.yorv-lock', '/v/own.md.yorv-lock', '/v/b.md']) state().openNote(path, true)
  state().closeOtherTabs(state().tabs[2]!.id)
  expect(state().unlockedProtectedRoots).toEqual(['/v/Secret'])
  await vi.waitFor(() => expect(locked).toEqual(['/v/own.md.yorv-lock']))
})

test('a recording belongs to its note wherever that goes, and to its vault', () => {
  const store = createAppStore()
  store.getState().setVaultPath('/v')
  const { setStatus, hydrateFromRecords } = recordingStatusStore.getState()
  const place = () => recordingStatusStore.getState().statusByRecordingId.get('a')?.note?.path
  setStatus('a', 'running', null, '/v/a.md')
  store.getState().renameOpenNotes([{ from: '/v/a.md', to: '/v/a.md.yorv-lock' }])
  setStatus('a', 'failed', 'locked', '/v/a.md')
  expect(place()).toBe('/v/a.md.yorv-lock')
  hydrateFromRecords([{ id: 'a', note_path: '/v/b.md', transcript_status: 'pending' } as AudioRecording])
  expect(recordingStatusStore.getState().statusByRecordingId.get('a')).toEqual({
    status: 'failed',
    error: 'locked',
    note: fileAt('/v/b.md'),
  })
  store.getState().setVaultPath('/other')
  expect(place()).toBeUndefined()
})

test('only notes of the vault are opened by a drop', () => {
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {})
  const notes = [noteRecords.fromPath('/v/a.md'), { ...noteRecords.fromPath('/v/f'), isDirectory: true }]
  const drop = (file: string, text = '') =>
    readDroppedNotePath({ getData: (type) => (type === 'text/plain' ? text : file) }, notes, 'TabBar')
  expect([
    drop('{"path":"/v/a.md","isDirectory":false}'),
    drop('{"path":"/v/f","isDirectory":true}', '/v/a.md'),
    drop('{broken', '/v/a.md'),
    drop('', '/v/f'),
    drop('', '/etc/passwd'),
  ]).toEqual(['/v/a.md', null, null, null, null])
})
