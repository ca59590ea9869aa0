import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openIndexDatabase, type IndexDatabase } from '#main/database/index.ts'
import { noteRecords, type NoteRecord } from '../note-files/note-records.ts'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { getRuntime } from '../context/index.ts'
import { appStore } from '../workspace/app-store.ts'
import {
  openDailyNoteInWorkspace,
  type DailyNoteWorkspace,
  type OpenDailyNoteRequest,
} from './open-daily-note-in-workspace.ts'

let index: IndexDatabase
const { db, fs } = getRuntime().adapters
const plain = { folder: '', dateFormat: '', templateFile: '' }

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 23, 30), toFake: ['Date'] })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  index = openIndexDatabase(':memory:')
})
afterEach(() => {
  index.getDb().close()
  appStore.setState({ unlockedProtectedRoots: [] })
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

function openVault(notes: Record<string, string> = {}) {
  const fake = createFakeBridge({ vaultPath: '/v', notes, index })
  vi.stubGlobal('window', { appBridge: fake.bridge })
  const shown: string[] = []
  const state = {
    vaultPath: '/v',
    notes: [] as NoteRecord[],
    tabs: [{ id: 'second pane', path: '/v/Daily Notes - Yorv/2026-03-01.md' }],
    addNote: ({ path }: { path: string }) => void shown.push(`record ${path}`),
    setActiveTab: (id: string) => void shown.push(`tab ${id}`),
  }
  const workspace: DailyNoteWorkspace = { getState: () => state }
  const open = (request: Partial<OpenDailyNoteRequest> = {}) =>
    openDailyNoteInWorkspace(db, fs, workspace, {
      settings: plain,
      open: true,
      openNote: (path) => void shown.push(`open ${path}`),
      ...request,
    })
  return { bridge: fake.bridge, files: fake.files, state, shown, open }
}

test('a listed day opens soon, however long the disk takes', async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 23, 30), toFake: ['Date', 'setTimeout'] })
  const { bridge, state, shown, open } = openVault()
  const path = '/v/Daily Notes - Yorv/2026-02-28.md'
  state.notes = [noteRecords.fromPath(path)]
  bridge.runtimeFsExists = () => new Promise(() => {})
  const opening = open({ dateOffset: -1 })
  await vi.advanceTimersByTimeAsync(5000)
  expect(await opening).toEqual({ success: true, path, created: false })
  expect(shown).toEqual([`open ${path}`])
})

test('a listed day that another program has just deleted is made anew', async () => {
  const { files, state, open } = openVault()
  const path = '/v/Daily Notes - Yorv/2026-03-01.md'
  state.notes = [noteRecords.fromPath(path)]
  expect(await open()).toEqual({ success: true, path, created: true })
  expect(files.has(path)).toBe(true)
})

test('today is made once, even when it is asked for twice at the same moment', async () => {
  const { files, shown, open } = openVault()
  const path = '/v/Daily Notes - Yorv/2026-03-01.md'
  expect(await Promise.all([open(), open()])).toEqual([
    { success: true, path, created: true },
    { success: true, path, created: false },
  ])
  expect([files.get(path), shown.toSorted()]).toEqual([
    '# 2026-03-01\n\n',
    [`record ${path}`, 'tab second pane', 'tab second pane'],
  ])
  expect(index.getNote(path)?.title).toBe('2026-03-01')
})

test('yesterday follows the calendar, the format and the template', async () => {
  const { files, shown, open } = openVault({ 'T/day.md': '{{date}} and {{title}}' })
  const settings = { folder: '/Days/', dateFormat: 'YYYY-MM-DD ddd', templateFile: 'T/day.md' }
  await open({ settings, dateOffset: -1 })
  await open({ settings: { ...settings, templateFile: 'gone.md' }, date: new Date(2026, 0, 5) })
  expect(files.get('/v/Days/2026-02-28 Sat.md')).toBe('2026-02-28 Sat and 2026-02-28 Sat')
  expect(files.get('/v/Days/2026-01-05 Mon.md')).toBe('# 2026-01-05 Mon\n\n')
  expect(shown.filter((text) => text.startsWith('open'))).toHaveLength(2)
})

test.each([
  ['the note', { '2026-03-01.md.yorv-lock': 'sealed' }, 'sealed', false],
  ['its folder', { 'folder.yorv-keys': '' }, '# 2026-03-01\n\n', true],
])('a day is never in plain text beside a protection of %s', async (_, protection, text, created) => {
  const folder = 'Daily Notes - Yorv'
  const { files, open } = openVault(
    Object.fromEntries(Object.entries(protection).map(([name, content]) => [`${folder}/${name}`, content])),
  )
  const before = [...files.keys()]
  expect(await open({ open: false, isForLists: true })).toMatchObject({ success: false })
  expect([...files.keys()]).toEqual(before)
  if (created) expect(await open()).toMatchObject({ error: 'Unlock the folder of your daily notes first.' })
  appStore.setState({ unlockedProtectedRoots: [`/v/${folder}`] })
  const path = `/v/${folder}/2026-03-01.md.yorv-lock`
  expect(await open()).toEqual({ success: true, path, created })
  expect(files.get(path)).toBe(text)
  expect([...files.keys()]).not.toContain(`/v/${folder}/2026-03-01.md`)
})

test('a note of the vault that was left stays out of the new one', async () => {
  const { state, shown, open } = openVault()
  const opening = open()
  state.vaultPath = '/other'
  expect([await opening, shown]).toEqual([
    { success: false, error: 'Workspace changed while opening the daily note' },
    [],
  ])
})
