import { expect, test } from 'vitest'
import {
  accepted,
  acknowledgeOne,
  changeOf,
  fileCapture,
  openTestJournal,
  pageOf,
  prepareOne,
  testId,
} from '#tests/journal-database.ts'
import { deserialize, serialize } from './stored-capture.ts'

const DAY = 86_400_000
const note = testId(1)

async function openWithHistory() {
  const { journal, handle } = await openTestJournal()
  const run = await journal.beginRun()
  for (const text of ['one', 'two', 'three']) await journal.capture(note, 'file', fileCapture(text))
  const pass = (now: number, options = {}) =>
    journal.compactHistory(run, now, { retentionMs: 30 * DAY, intervalMs: DAY, limit: 64, force: false, ...options })
  const contents = () => handle.prepare('SELECT ciphertext_base64 FROM sf_versions ORDER BY generation').pluck().all()
  return { journal, handle, run, pass, contents }
}

test('old versions lose their content once nothing has needed it for long', async () => {
  const { journal, run, pass, contents, handle } = await openWithHistory()
  expect(await pass(DAY)).toEqual({ ran: true, marked: 2, compacted: 0, artifactsDue: 0, more: false })
  expect((await pass(DAY + 1)).ran).toBe(false)
  expect(await pass(DAY + 1, { limit: 2, force: true })).toMatchObject({ ran: true, marked: 0, more: false })

  // The second version becomes the item's base before it expires.
  handle.exec('UPDATE sf_items SET base_revision=1, base_generation=2')
  expect(await pass(31 * DAY)).toMatchObject({ marked: 0, compacted: 1 })
  expect(contents()).toEqual(['', btoa('two'), btoa('three')])
  const operation = await prepareOne(journal, run, note, testId(100), testId(101))
  await acknowledgeOne(journal, run, testId(100), accepted(operation!, 2))
  expect(await pass(40 * DAY)).toMatchObject({ marked: 1, compacted: 0 })
  expect(await pass(69 * DAY)).toMatchObject({ compacted: 0 })
  expect(await pass(70 * DAY)).toMatchObject({ compacted: 1 })
  expect(contents()).toEqual(['', '', btoa('three')])
})

test('a clock that is years ahead for a pass removes nothing, and afterwards nothing waits for years', async () => {
  const { pass, contents } = await openWithHistory()
  const YEAR = 365 * DAY
  await pass(DAY)
  expect((await pass(70 * YEAR)).ran).toBe(false)
  expect((await pass(2 * DAY)).ran).toBe(false)
  expect(await pass(3 * DAY)).toMatchObject({ ran: true, compacted: 0 })
  expect(await pass(31 * DAY)).toMatchObject({ compacted: 2 })
  expect(contents()).toEqual(['', '', btoa('three')])
})

test('a full page asks for another pass at once', async () => {
  const { pass, contents } = await openWithHistory()
  expect(await pass(DAY, { limit: 1 })).toMatchObject({ marked: 1, more: true })
  expect(await pass(DAY, { limit: 1 })).toMatchObject({ ran: true, marked: 1, more: true })
  expect(await pass(31 * DAY, { limit: 1 })).toMatchObject({ compacted: 1, more: true })
  expect(await pass(31 * DAY, { limit: 1 })).toMatchObject({ compacted: 1, more: true })
  expect(await pass(31 * DAY, { limit: 1 })).toMatchObject({ ran: true, compacted: 0, more: false })
  expect(contents().slice(0, 2)).toEqual(['', ''])
})

test('received versions and finished applies keep all but their content', async () => {
  const { journal, handle, run, pass } = await openWithHistory()
  const received = fileCapture('received, with content')
  await journal.receive(run, 0, 100, pageOf([changeOf(1, note, received)]))
  const text = serialize(journal, received)
  handle.prepare("INSERT INTO sf_incoming VALUES (1,?,'put',?,?)").run(note, received.fingerprint, text)
  handle
    .prepare("INSERT INTO sf_apply_intents VALUES (?,1,?,3,0,?,NULL,?,'/note.md','/note.md','prepared',NULL)")
    .run(testId(400), note, text, text)
  const stored = () =>
    handle.prepare('SELECT before_json, merged_json, capture_json FROM sf_apply_intents, sf_incoming').raw().get()

  expect(await pass(DAY)).toMatchObject({ marked: 0 })
  handle.exec("UPDATE sf_inbox SET applied=1; UPDATE sf_apply_intents SET state='committed'")
  expect(await pass(2 * DAY)).toMatchObject({ marked: 5, artifactsDue: 1 })
  expect(stored()).toEqual([text, text, text])
  expect(await pass(32 * DAY)).toMatchObject({ compacted: 4 })
  const emptied = text.replace(/"body":"[^"]+"/, '"body":""')
  expect(stored()).toEqual([emptied, emptied, emptied])
  expect(() => deserialize(journal, emptied)).toThrow('history-compacted')

  expect(await journal.dueRecoveryArtifacts(run, DAY, 64)).toEqual([])
  expect(await journal.dueRecoveryArtifacts(run, 2 * DAY, 64)).toEqual([testId(400)])
  await journal.recoveryArtifactsRemoved(run, [testId(400), `resolution:${testId(5)}`], 9 * DAY)
  expect(await journal.dueRecoveryArtifacts(run, 2 * DAY, 64)).toEqual([])
  await expect(journal.recoveryArtifactsRemoved(run, ['resolution:x'], DAY)).rejects.toThrow('invalid-retention')
})

test('the database itself keeps what is needed or settled', async () => {
  const { journal, handle, run } = await openWithHistory()
  await journal.receive(run, 0, 100, pageOf([changeOf(1, note, fileCapture('x'))]))
  const refused: [string, string][] = [
    ["UPDATE sf_versions SET fingerprint='x' WHERE generation=1", 'Immutable captured version'],
    ["UPDATE sf_versions SET ciphertext_base64='' WHERE generation=3", 'Immutable captured version'],
    ["UPDATE sf_versions SET ciphertext_base64='AAAA' WHERE generation=1", 'Immutable captured version'],
    ["UPDATE sf_inbox SET change_json='{}'", 'Immutable received revision'],
    ['UPDATE sf_inbox SET applied=1; UPDATE sf_inbox SET applied=0', 'Immutable received revision'],
  ]
  for (const [sql, message] of refused) expect(() => handle.exec(sql)).toThrow(message)
  handle.exec("UPDATE sf_versions SET ciphertext_base64='' WHERE generation=1")
})
