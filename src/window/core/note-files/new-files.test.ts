import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openIndexDatabase, type IndexDatabase } from '#main/database/index.ts'
import { promoteAskBrainMessage } from '../ask-brain/promote-to-note.ts'
import { brainstormBoardFile } from '../brainstorm/map-file.ts'
import { getRuntime } from '../context/index.ts'
import { CreateExcalidrawFileService } from '../drawings/create-drawing-file-service.ts'
import { CreateKanbanBoardService } from '../kanban/board-services.ts'
import { duplicateNote } from '../notes/duplicate-note.ts'
import { OpenDailyNoteService } from '../notes/open-daily-note-service.ts'
import { setRuntimeVaultDir } from '../runtime/index.ts'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { CreateNoteFileService } from './create-note-file-service.ts'
import { isBeingLeft, whileLeaving } from './new-files.ts'
import { QuickCaptureFileService } from './quick-capture-file-service.ts'

const { db, fs } = getRuntime().adapters
let index: IndexDatabase

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  index = openIndexDatabase(':memory:')
})
afterEach(() => {
  index.getDb().close()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const vaultPath = '/v'
const day = new Date(2026, 2, 1)
const daily = { folder: 'Days', dateFormat: '', templateFile: '' }

const copied = { path: '/v/a.brain', name: 'a.brain', unlockedRoots: [], read: fs.readFile, create: vi.fn() }

const creators: [arriving: string, created: string | null, create: () => Promise<unknown>][] = [
  ['Plan.md', 'Plan (1).md', () => CreateNoteFileService.call(db, fs, { vaultPath, title: 'Plan', content: 'mine' })],
  [
    'Safe/Plan.md.yorv-lock',
    'Safe/Plan (1).md.yorv-lock',
    () => CreateNoteFileService.call(db, fs, { vaultPath, title: 'Plan', targetDirectory: '/v/Safe' }),
  ],
  ['Plan.md', 'Plan (1).md', () => QuickCaptureFileService.create(db, fs, vaultPath, 'Plan', 'mine')],
  ['Plan.md', 'Plan 1.md', () => promoteAskBrainMessage(fs, 'Plan', vaultPath)],
  ['Brainstorms/Mind.brain', 'Brainstorms/Mind-1.brain', () => brainstormBoardFile.createDefault(fs, vaultPath)],
  [
    'attachments/Plan.excalidraw.md',
    'attachments/Plan-1.excalidraw.md',
    () => CreateExcalidrawFileService.call(fs, { vaultPath, fileName: 'Plan' }),
  ],
  [
    'Boards/Plan.md',
    'Boards/Plan-1.md',
    () => CreateKanbanBoardService.call(db, fs, { vaultPath, folder: '/v/Boards', name: 'Plan', color: 'red' }),
  ],
  ['a (copy).brain', 'a (copy) (1).brain', () => duplicateNote(fs, copied)],
  ['Days/2026-03-01.md', null, () => OpenDailyNoteService.call(db, fs, vaultPath, 0, daily, day)],
]

test.each(creators)(
  '%s arrives just before it is created: it stays, and %s is new',
  async (arriving, created, create) => {
    const notes = { 'a.brain': 'board', 'Safe/folder.yorv-keys': '' }
    const fake = createFakeBridge({ vaultPath, notes, index })
    vi.stubGlobal('window', { appBridge: fake.bridge })
    setRuntimeVaultDir(vaultPath)
    fake.arriveBeforeWrite(`/v/${arriving}`, 'theirs')
    const answer = await create()
    expect(fake.files.get(`/v/${arriving}`)).toBe('theirs')
    const names = [...fake.files.keys()].map((path) => path.slice('/v/'.length))
    expect(names).toEqual([...Object.keys(notes), arriving, ...(created ? [created] : [])])
    if (!created) expect(answer).toEqual({ success: true, path: `/v/${arriving}`, created: false })
  },
)

test('no new note gets the old path of one that is being renamed, also if that was refused another name just before', async () => {
  const path = '/v/Untitled.md'
  await whileLeaving([path], async () => 'refused')
  let finish = () => {}
  const renaming = whileLeaving([path], () => new Promise<void>((resolve) => (finish = resolve)))
  expect(isBeingLeft(path)).toBe(true)
  finish()
  await renaming
  expect(isBeingLeft(path)).toBe(false)
})
