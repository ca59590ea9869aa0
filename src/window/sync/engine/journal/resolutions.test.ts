import { expect, test } from 'vitest'
import { changeOf, fileCapture, openTestJournal, pageOf, testId } from '#tests/journal-database.ts'

test('a choice that an earlier version of the program has stored can be read', async () => {
  const { journal, handle } = await openTestJournal()
  const run = await journal.beginRun()
  const capture = fileCapture('there')
  await journal.receive(run, 0, 100, pageOf([changeOf(1, testId(1), capture)]))
  await journal.stageIncoming(run, [{ revision: 1, capture }])
  const [text] = handle.prepare('SELECT capture_json FROM sf_incoming').pluck().all()
  handle
    .prepare("INSERT INTO sf_apply_intents VALUES (?,1,?,0,0,NULL,NULL,NULL,NULL,'/note.md','review','diverged')")
    .run(testId(2), testId(1))
  const guards = [null, '{"kind":"delete"}', text].map((before) => ({ path: '/note.md', before }))
  handle
    .prepare("INSERT INTO sf_resolutions VALUES (?,?,?,'prepared',NULL)")
    .run(testId(3), testId(2), JSON.stringify({ primary: text, copy: null, guards, changes: [] }))
  const found = (await journal.resolution(run, testId(3)))!.plan.guards.map(({ before }) => before)
  expect(found).toEqual([null, { kind: 'delete' }, capture])
})
