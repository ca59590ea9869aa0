import { expect, test } from 'vitest'
import { MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import type { CheckpointItem, SyncChange } from '../protocol/index.ts'
import {
  accepted,
  acknowledgeOne,
  changeOf,
  deletion,
  fileCapture,
  openTestJournal,
  pageOf,
  prepareOne,
  testId,
} from '#tests/journal-database.ts'

const put = (revision: number, item: number, parent = 0) =>
  changeOf(revision, testId(item), fileCapture(`${revision}`, `/${item}.md`), parent)

test('pages are stored in order, once, and unchanged', async () => {
  const { journal } = await openTestJournal()
  const run = await journal.beginRun()
  const first = [put(1, 1), put(2, 2)]
  await journal.receive(run, 0, 2, pageOf(first, 3))
  expect(await journal.status()).toMatchObject({ received: 2, observed: 3, applied: 0, checked: true, caughtUp: false })
  await journal.receive(run, 0, 2, pageOf(first, 4))
  expect(await journal.inbox(run)).toEqual(first)

  const refused: [number, SyncChange[], string][] = [
    [0, [...first, put(3, 3)], 'stale-page'],
    [3, [put(4, 4)], 'stale-page'],
    [0, [put(1, 3), put(2, 2)], 'contradictory-page'],
    [2, [put(3, 1)], 'broken-item-ancestry'],
    [2, [put(3, 3, 2)], 'broken-item-ancestry'],
  ]
  for (const [after, changes, code] of refused) {
    await expect(journal.receive(run, after, 100, pageOf(changes))).rejects.toThrow(code)
  }
  await journal.receive(run, 2, 100, pageOf([put(3, 1, 1)]))
  expect(await journal.status()).toMatchObject({ received: 3, observed: 4 })
})

function checkpointOf(...changes: SyncChange[]): CheckpointItem[] {
  const items = new Map<string, CheckpointItem>()
  for (const head of changes) {
    const before = items.get(head.itemId)?.head
    items.set(head.itemId, { head, lastPut: head.kind === 'delete' && before?.kind === 'put' ? before : null })
  }
  return [...items.values()].toSorted((one, other) => (one.head.itemId < other.head.itemId ? -1 : 1))
}

test('a checkpoint replaces the changes that it skips', async () => {
  const { journal, handle } = await openTestJournal()
  const run = await journal.beginRun()
  await journal.capture(testId(2), 'file', fileCapture('own', '/2.md'))
  const operation = await prepareOne(journal, run, testId(2), testId(100), testId(101))
  await journal.receive(run, 0, 100, pageOf([put(1, 1)]))
  const gone = changeOf(71, testId(2), deletion, 2)
  const items = checkpointOf(
    put(1, 1),
    put(2, 2),
    gone,
    put(70, 1, 30),
    ...Array.from({ length: 60 }, (_, at) => put(at + 3, at + 3)),
  )
  const receive = (list = items, head = 80) => journal.receiveCheckpoint(run, 1, head, list)

  await expect(receive()).rejects.toThrow('checkpoint-pending-receipt')
  await acknowledgeOne(journal, run, testId(100), accepted(operation!, 2))
  await expect(receive(checkpointOf(put(70, 1, 30)))).rejects.toThrow('checkpoint-missing-identity')
  await expect(receive(items, 79.5)).rejects.toThrow('checkpoint')
  await expect(receive([...items.slice(0, -1), ...checkpointOf(put(70, 99))])).rejects.toThrow(
    'checkpoint-contradictory',
  )
  await expect(journal.receiveCheckpoint(run, 0, 80, items)).rejects.toThrow('stale-checkpoint')
  const tooMany = Array.from({ length: MOST_SYNC_ITEMS + 1 }, () => items[0]!)
  await expect(receive(tooMany)).rejects.toThrow('checkpoint-item-limit')

  await receive()
  expect(await journal.status()).toMatchObject({ received: 80, observed: 80, applied: 2 })
  const waiting = await journal.inbox(run)
  expect(waiting).toHaveLength(62)
  expect(waiting.find(({ itemId }) => itemId === testId(1))?.revision).toBe(70)
  // The revisions between them were never received, so any older revision can be the base.
  expect(await journal.hasIncomingAncestor(run, 70, 1)).toBe(true)
  expect(await journal.hasIncomingAncestor(run, 70, 71)).toBe(false)
  const lastMetadata = handle.prepare('SELECT last_remote_metadata FROM sf_items WHERE item_id=?').pluck()
  expect(lastMetadata.get(testId(2))).toBe(fileCapture('', '/2.md').metadataCiphertext)
  await journal.receive(run, 80, 100, pageOf([put(81, 1, 70)]))
  expect(await journal.hasIncomingAncestor(run, 81, 1)).toBe(false)
})
