import { expect, test } from 'vitest'
import {
  accepted,
  acknowledgeOne,
  changeOf,
  deletion,
  echoOf,
  fileCapture,
  openTestJournal,
  pageOf,
  prepareOne,
  rejected,
  testId,
} from '#tests/journal-database.ts'

const note = testId(1)
const text = (bytes: Uint8Array | null) => bytes && new TextDecoder().decode(bytes)

async function openWithRun() {
  const { journal, handle } = await openTestJournal()
  return { journal, handle, run: await journal.beginRun() }
}

type Opened = Awaited<ReturnType<typeof openWithRun>>

async function send({ journal, run }: Opened, itemId: string, id: number) {
  const operation = await prepareOne(journal, run, itemId, testId(id), testId(id + 1))
  if (!operation) throw new Error('Nothing to send')
  return operation
}

test('an operation stays the same until its receipt, which is kept for good', async () => {
  const opened = await openWithRun()
  const { journal, run } = opened
  expect(await journal.capture(note, 'file', fileCapture('one'))).toBe(1)
  expect(await journal.capture(note, 'file', fileCapture('one'))).toBe(1)
  expect(await journal.outgoing(run)).toEqual([note])
  const operation = await send(opened, note, 100)
  expect(text(operation.ciphertext)).toBe('one')

  // The note changes while its first version is being sent.
  await journal.capture(note, 'file', fileCapture('two'))
  expect(await send(opened, note, 110)).toEqual(operation)
  expect(await journal.outgoing(run, 25, true)).toEqual([note])
  const receipt = accepted(operation, 1)
  await expect(acknowledgeOne(journal, run, testId(100), accepted(operation, 0))).rejects.toThrow('revision')
  await acknowledgeOne(journal, run, testId(100), receipt)
  await acknowledgeOne(journal, run, testId(100), receipt)
  await expect(acknowledgeOne(journal, run, testId(100), accepted(operation, 2))).rejects.toThrow(
    'contradictory-receipt',
  )

  const second = await send(opened, note, 120)
  expect(second.request.expectedRevision).toBe(1)
  expect(text(second.ciphertext)).toBe('two')
  await acknowledgeOne(journal, run, testId(120), accepted(second, 2))
  expect(await journal.outgoing(run)).toEqual([])
  expect(await prepareOne(journal, run, note, testId(130), testId(131))).toBeNull()
  expect(await journal.status()).toMatchObject({ localPending: 0, transfersPending: 0, observed: 2 })
})

test.each(['before', 'after'])('one’s own change that comes back %s its receipt needs no applying', async (when) => {
  const opened = await openWithRun()
  const { journal, run } = opened
  await journal.capture(note, 'file', fileCapture('one'))
  const operation = await send(opened, note, 100)
  const page = pageOf([echoOf(operation, 1)])
  if (when === 'before') {
    await journal.receive(run, 0, 100, page)
    expect(await journal.status()).toMatchObject({ received: 1, applied: 0 })
  }
  await acknowledgeOne(journal, run, testId(100), accepted(operation, 1))
  if (when === 'after') await journal.receive(run, 0, 100, page)
  expect(await journal.status()).toMatchObject({ received: 1, applied: 1, caughtUp: true })
})

test('a change that claims one’s own operation but differs is refused', async () => {
  const opened = await openWithRun()
  const { journal, run } = opened
  await journal.capture(note, 'file', fileCapture('one'))
  const operation = await send(opened, note, 100)
  const foreign = { ...changeOf(1, note, fileCapture('other')), operationId: operation.request.operationId }
  await expect(journal.receive(run, 0, 100, pageOf([foreign]))).rejects.toThrow('contradictory-echo')
  expect(await journal.status()).toMatchObject({ received: 0 })
})

test('deletions go first, then files; what the cloud vault never had is not deleted there', async () => {
  const opened = await openWithRun()
  const { journal, run } = opened
  for (const id of [1, 2, 3]) await journal.capture(testId(id), 'file', fileCapture('text', `/${id}.md`))
  await acknowledgeOne(journal, run, testId(200), accepted(await send(opened, testId(2), 200), 1))
  await journal.capture(testId(2), 'file', deletion)
  await journal.capture(testId(3), 'file', deletion)
  await journal.capture(testId(0), 'state', { ...fileCapture('text'), pathClaim: null })
  expect(await journal.outgoing(run)).toEqual([testId(2), testId(1), testId(0)])
  const { request, ciphertext } = await send(opened, testId(2), 210)
  expect([request.mutation, request.expectedRevision, ciphertext]).toEqual([{ kind: 'delete' }, 1, null])
  for (const limit of [0, 101]) await expect(journal.outgoing(run, limit)).rejects.toThrow('invalid-limit')
})

test.each([
  ['quota_exceeded', true, 'quota_exceeded'],
  ['path_occupied', false, null],
  ['stale_revision', false, null],
  ['item_type_mismatch', false, 'item_type_mismatch'],
])('an item refused as %s waits', async (reason, isRetried, blockedReason) => {
  const opened = await openWithRun()
  const { journal, run } = opened
  await journal.capture(note, 'file', fileCapture('one'))
  await acknowledgeOne(journal, run, testId(100), rejected(await send(opened, note, 100), reason))
  await journal.capture(note, 'file', fileCapture('two'))
  expect(await journal.outgoing(run)).toEqual([])
  expect(await journal.status()).toMatchObject({ attention: 1, conflicts: 0, blockedReason, localPending: 1 })
  await journal.retryRecoverableRejections(run)
  expect(await journal.outgoing(run)).toEqual(isRetried ? [note] : [])
})

test('another epoch ends all runs', async () => {
  const opened = await openWithRun()
  const { journal, run } = opened
  await journal.capture(note, 'file', fileCapture('one'))
  await acknowledgeOne(journal, run, testId(100), rejected(await send(opened, note, 100), 'epoch_mismatch'))
  await expect(journal.assertRun(run)).rejects.toThrow('stale-run')
  await expect(journal.beginRun()).rejects.toThrow('binding-not-active')
  await expect(journal.setPaused(true)).rejects.toThrow('rejoin-required')
})

test('a pause makes runs stale, and their receipts are asked for again', async () => {
  const opened = await openWithRun()
  const { journal, run } = opened
  await journal.capture(note, 'file', fileCapture('one'))
  const operation = await send(opened, note, 100)
  await journal.setPaused(true)
  await expect(journal.beginRun()).rejects.toThrow('binding-not-active')
  await journal.setPaused(false)
  await expect(acknowledgeOne(journal, run, testId(100), accepted(operation, 1))).rejects.toThrow('stale-run')
  const next = await journal.beginRun()
  expect(await journal.pending(next, testId(100))).toEqual(operation)
})

test('content that the service lost is found in the history', async () => {
  const opened = await openWithRun()
  const { journal, run, handle } = opened
  await journal.capture(note, 'file', fileCapture('one'))
  const change = changeOf(1, note, fileCapture('one'))
  if (change.kind !== 'put') throw new Error('Not a put')
  await journal.capture(note, 'file', fileCapture('two'))
  expect(text(await journal.ciphertextForRepair(run, change))).toBe('one')
  handle.exec("UPDATE sf_versions SET ciphertext_base64='' WHERE generation=1")
  // The journal caches what it has read until its next write.
  await journal.capture(note, 'file', fileCapture('three'))
  expect(await journal.ciphertextForRepair(run, change)).toBeNull()
  await expect(journal.ciphertextForRepair(run, { ...change, ciphertextBytes: 0 })).rejects.toThrow('invalid-repair')
})
