import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openIndexDatabase, type IndexDatabase } from '../index.ts'
import { createAudioRecordingsRepository } from './audio-recordings.ts'

// The repositories of records that stand beside the notes.

let database: IndexDatabase
beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 31, 23, 59), toFake: ['Date'] })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  database = openIndexDatabase(':memory:')
})
afterEach(() => {
  database.getDb().close()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const pass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)

test('preferences answer null where nothing is stored', () => {
  database.setPreference('a', 'old')
  database.setPreference('a', 'new')
  expect([database.getPreference('b'), database.getPreferences(['a', 'b']), database.getPreferences([])]).toEqual([
    null,
    { a: 'new', b: null },
    {},
  ])
})

test('a recording is transcribed by one, and taken up again when that one was interrupted', () => {
  const recordings = createAudioRecordingsRepository(database.getDb())
  database.upsertNote({ path: 'a', title: 'a', created: 1, modified: 1 })
  for (const id of ['first', 'second']) {
    database.insertAudioRecording({
      id,
      note_path: 'a',
      file_path: `${id}.webm`,
      duration_ms: 1,
      size_bytes: 1,
      mime_type: 'audio/webm',
      recorded_at: 1,
    })
  }
  const claims = [recordings.claimTranscription('first', 'local'), recordings.claimTranscription('first', 'other')]
  expect([claims, recordings.saveTranscriptDraft('second', 'x', 'local')]).toEqual([[true, false], false])
  recordings.saveTranscriptDraft('first', 'draft', 'local')
  pass(4)
  recordings.claimTranscription('second', 'local')
  expect(database.listPendingTranscriptions()).toEqual([])
  pass(2)
  expect(database.listPendingTranscriptions()).toMatchObject([
    {
      id: 'first',
      transcript_attempt_count: 1,
      transcript_provider: 'local',
      transcript_text: 'draft',
      transcript_error: 'Recovered after interrupted transcription.',
    },
  ])
  database.updateTranscriptStatus('first', 'failed', 'local', 'no speech')
  expect(database.getAudioRecording('first')).toMatchObject({ transcript_text: 'draft', transcript_error: 'no speech' })
  database.updateTranscriptStatus('first', 'pending', null, null)
  expect(database.getAudioRecording('first')).toMatchObject({
    transcript_provider: 'local',
    transcript_completed_at: null,
  })
  database.updateTranscriptStatus('first', 'complete', 'other', null)
  expect(database.getAudioRecording('first')).toMatchObject({
    transcript_provider: 'other',
    transcript_text: null,
    transcript_completed_at: Date.now(),
  })
})

test('uses of the assistant are counted by the month in UTC and follow the server', () => {
  expect([database.incrementAIQuotaUsed('summarize'), database.incrementAIQuotaUsed('summarize')]).toEqual([1, 2])
  pass(1)
  expect([database.aiQuotaMonthKey(), database.incrementAIQuotaUsed('summarize')]).toEqual(['2026-02', 1])

  const counted = { ask_brain: { count: 3 }, summarize: { count: 4 }, autotag: { count: 5 } }
  expect(() => database.mirrorAIQuotaFromServer({ by_feature: counted } as never)).toThrow()
  expect(database.getAIQuotaUsed('ask_brain')).toBe(0)
  const snapshot = { by_feature: { ...counted, transcription: { count: 6 } }, plan: 'free' }
  database.mirrorAIQuotaFromServer(snapshot)
  expect(database.getAIQuotaSnapshot()).toEqual({ ask_brain: 3, summarize: 4, autotag: 5, transcription: 6 })
  expect(JSON.parse(database.getPreference('managed_quota_snapshot')!)).toEqual(snapshot)
  expect(database.getAIQuotaSnapshot('2026-01').summarize).toBe(2)
})

test('a chat moves up with each message and goes with all of them', () => {
  const [older, newer] = [database.createAskBrainChat('older', '/v/Work'), database.createAskBrainChat('newer')]
  pass(1)
  database.addAskBrainMessage(older.id, 'assistant', 'Hello')
  database.addAskBrainMessage(older.id, 'user', 'First?', [])
  database.addAskBrainMessage(older.id, 'user', 'Second?')
  const chats = database.getAskBrainChats().map(({ title, message_count, preview }) => [title, message_count, preview])
  expect(chats).toEqual([
    ['older', 3, 'First?'],
    ['newer', 0, null],
  ])
  expect(database.getAskBrainMessages(older.id).map((message) => message.sources_json)).toEqual([null, '[]', null])
  expect(database.getLatestAskBrainChat()?.id).toBe(older.id)
  database.deleteAskBrainChat(older.id)
  expect([database.getAskBrainMessages(older.id), database.getLatestAskBrainChat()?.id]).toEqual([[], newer.id])
})

test('a summary answers for the text it was made from', () => {
  database.upsertNoteSummary('a', 'old', 'Old')
  database.upsertNoteSummary('a', 'new', 'New')
  expect([database.getNoteSummary('a', 'old'), database.getNoteSummary('a', 'new')]).toEqual([
    null,
    { summary: 'New', createdAt: Date.now() },
  ])
})

test('an event moves to another note and keeps the time of its first link', () => {
  database.setEventNoteLink('event', 'a', 'work', 'me@example.org')
  const created_at = Date.now()
  pass(1)
  database.setEventNoteLink('event', 'b', 'home', null)
  expect([database.getEventLinksByNotePath('a'), database.getEventNoteLink('event')]).toEqual([
    [],
    { event_id: 'event', note_path: 'b', calendar_id: 'home', account_email: null, created_at },
  ])
})

test('boards keep their id, and tasks of notes are none of theirs', () => {
  database.upsertNote({ path: 'a', title: 'a', created: 1, modified: 1 })
  const board = { id: '1', notePath: 'a', name: 'Board', color: 'blue', taskCount: 0 }
  database.upsertKanbanBoard(board)
  database.upsertKanbanBoard({ ...board, id: '2', name: 'Renamed' })
  expect(database.getAllKanbanBoards()).toMatchObject([{ id: '1', name: 'Renamed' }])

  const task = { id: 't', notePath: 'a', contentHash: 'h', lineNumber: 1, text: 'Pay #home', taskId: 'abcd1234' }
  database.upsertBoardTask({ ...task, status: 'done' })
  database.upsertBoardTask({ ...task, taskId: undefined, contentHash: 'other', status: 'open' })
  expect(database.getBoardActionItems('a')).toMatchObject([
    { task_id: 'abcd1234', content_hash: 'h', status: 'open', checked: 0, clean_text: 'Pay' },
  ])
  database.getDb().exec("UPDATE action_items SET source_type = 'note'")
  database.deleteBoardTask('t')
  database.deleteBoardTasksForNote('a')
  expect(database.getActionItemById('t')).toBeDefined()

  const place = (taskHash: string, position: number) => ({ taskHash, columnStatus: 'open', position })
  database.setKanbanTaskOrder('a', [place('x', 1), place('y', 2)])
  database.setKanbanTaskOrder('a', [place('x', 3)])
  expect(database.getKanbanOrderForNote('a').map(({ task_hash }) => task_hash)).toEqual(['y', 'x'])
})

test('the audit log is filtered by table and row', () => {
  const insert = database
    .getDb()
    .prepare("INSERT INTO audit_log (timestamp, table_name, operation, row_id) VALUES (1, ?, 'INSERT', ?)")
  for (const [table, row] of [
    ['notes', 'a'],
    ['tags', 'a'],
    ['notes', 'b'],
    ['notes', 'a'],
  ])
    insert.run(table, row)
  const ids = (options?: object) => database.getAuditLog(options).map(({ id }) => id)
  expect([ids(), ids({ table: 'notes' }), ids({ table: 'notes', rowId: 'a', limit: 1 }), ids({ table: '' })]).toEqual([
    [4, 3, 2, 1],
    [4, 3, 1],
    [4],
    [4, 3, 2, 1],
  ])
})

test('scratchpad entries are found by a part of their text', () => {
  for (const text of ['Save 50 %', 'Spend 50', 'Nothing']) database.addScratchpadEntry(text)
  expect(database.searchScratchpad('50').map(({ content }) => content)).toEqual(['Spend 50', 'Save 50 %'])
  expect([database.deleteScratchpadEntry(2), database.deleteScratchpadEntry(2), database.getScratchpadCount()]).toEqual(
    [1, 0, 2],
  )
})
