import { expect, test } from 'vitest'
import { JOURNAL_SCHEMA, JOURNAL_TABLES } from '#shared/sync/journal-schema.ts'
import { fileCapture, journalDatabase, testBinding as binding, testId } from '#tests/journal-database.ts'
import { ENGINE_LIMITS } from '../protocol/index.ts'
import { SyncJournal } from './sync-journal.ts'

const anotherEpoch = { ...binding, scope: { ...binding.scope, epoch: 2 } }

type Handle = ReturnType<typeof journalDatabase>['handle']
const tablesOf = (handle: Handle) => handle.prepare("SELECT name FROM sqlite_master WHERE type='table'").pluck().all()
const schemaOf = (handle: Handle) =>
  handle.prepare('SELECT type, name, tbl_name FROM sqlite_master ORDER BY type, name').all()

/** Takes away what the migrations add, and writes the version into the control row. */
function lower(handle: Handle, version: 6 | 13) {
  const added = ['sf_retention_marks']
  if (version === 6) {
    added.push('sf_local_moves', 'sf_checkpoint_heads', 'sf_staged_captures', 'sf_capture_stages', 'sf_setup_approvals')
  }
  const indexes = ['sf_items_base_remote', 'sf_apply_intents_finished']
  if (version === 6) {
    indexes.push(
      'sf_versions_path_history',
      'sf_inbox_pending_revision',
      'sf_inbox_pending_item',
      'sf_apply_review_page',
    )
  }
  for (const table of added) handle.exec(`DROP TABLE ${table}`)
  for (const index of indexes) handle.exec(`DROP INDEX ${index}`)
  const control = JOURNAL_SCHEMA.slice(
    JOURNAL_SCHEMA.indexOf('CREATE TABLE sf_control'),
    JOURNAL_SCHEMA.indexOf('CREATE TABLE sf_setup ('),
  )
  const row = handle.prepare('SELECT * FROM sf_control').get() as Record<string, unknown>
  handle.exec(`DROP TABLE sf_control; ${control.replace('schema_version = 14', `schema_version = ${version}`)}`)
  const values = Object.values({ ...row, schema_version: version })
  handle.prepare(`INSERT INTO sf_control VALUES (${values.map(() => '?').join()})`).run(values)
  if (version === 6) {
    handle.exec('DROP TRIGGER sf_apply_inputs_immutable; ALTER TABLE sf_apply_intents DROP COLUMN merged_json')
    handle.exec('CREATE TRIGGER sf_apply_inputs_immutable BEFORE UPDATE ON sf_apply_intents BEGIN SELECT 1; END')
  }
}

test('a journal is created once and belongs to its binding', async () => {
  const { db, handle } = journalDatabase()
  const journal = await SyncJournal.open(db, binding, ENGINE_LIMITS)
  expect(new Set(tablesOf(handle))).toEqual(new Set(JOURNAL_TABLES))
  const run = await journal.beginRun()

  await expect(SyncJournal.open(db, anotherEpoch, ENGINE_LIMITS)).rejects.toThrow('Sync journal: binding-mismatch')
  const again = await SyncJournal.open(db, binding, ENGINE_LIMITS)
  await again.assertRun(run)
  expect(await again.status()).toMatchObject({ mode: 'active', setup: null, received: 0, checked: false })
})

test.each([6, 13] as const)('a journal of version %i is raised and keeps what it knows', async (version) => {
  const { db, handle } = journalDatabase()
  const journal = await SyncJournal.open(db, binding, ENGINE_LIMITS)
  const run = await journal.beginRun()
  const current = schemaOf(handle)
  lower(handle, version)

  await expect(SyncJournal.open(db, anotherEpoch, ENGINE_LIMITS)).rejects.toThrow('Sync journal: incomplete-schema')
  const raised = await SyncJournal.open(db, binding, ENGINE_LIMITS)
  expect(schemaOf(handle)).toEqual(current)
  await raised.assertRun(run)
})

test('a journal on a full disk goes on once there is room', async () => {
  const { db, handle } = journalDatabase()
  const journal = await SyncJournal.open(db, binding, ENGINE_LIMITS)
  const note = testId(1)
  const text = 'words '.repeat(10_000)
  handle.pragma(`max_page_count = ${Number(handle.pragma('page_count', { simple: true })) + 2}`)
  await expect(journal.capture(note, 'file', fileCapture(text))).rejects.toThrow('database or disk is full')
  handle.pragma('max_page_count = 100000')
  await journal.capture(note, 'file', fileCapture(text))
  expect(await journal.outgoing(await journal.beginRun())).toEqual([note])
})

test.each([
  ['a foreign table', 'CREATE TABLE notes (id)', 'dedicated-connection-required'],
  ['half a journal', 'DROP TABLE sf_retention_marks', 'incomplete-schema'],
])('a database with %s is left alone', async (_, change, code) => {
  const { db, handle } = journalDatabase()
  await SyncJournal.open(db, binding, ENGINE_LIMITS)
  handle.exec(change)
  const before = schemaOf(handle)
  await expect(SyncJournal.open(db, binding, ENGINE_LIMITS)).rejects.toThrow(`Sync journal: ${code}`)
  expect(schemaOf(handle)).toEqual(before)
})
