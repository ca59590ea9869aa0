import { expect, test } from 'vitest'
import {
  accepted,
  acknowledgeOne,
  changeOf,
  deletion,
  fileCapture,
  openTestJournal,
  pageOf,
  prepareOne,
  stageOne,
  testId,
} from '#tests/journal-database.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { serialize } from './stored-capture.ts'

const LIMIT = 10_000

/** A journal that knows the state of the cloud vault, which holds one file. */
async function openChecked() {
  const { journal, handle } = await openTestJournal()
  const run = await journal.beginRun()
  await expect(journal.observation(run, LIMIT)).rejects.toThrow('remote-discovery-incomplete')
  const remote = fileCapture('remote', '/remote.md')
  await journal.receive(run, 0, 100, pageOf([changeOf(1, testId(50), remote)]))
  handle
    .prepare("INSERT INTO sf_incoming VALUES (1,?,'put',?,?)")
    .run(testId(50), remote.fingerprint, serialize(journal, remote))
  return { journal, handle, run }
}

type Journal = Awaited<ReturnType<typeof openChecked>>['journal']

async function stage(journal: Journal, manifest: string, files: Record<string, [number, string | null]>) {
  const handle = await journal.staging.begin('observation', manifest)
  const entries = Object.entries(files).map(([key, [item, text]]) => ({
    key,
    source: text === null ? 'delete' : sha256Hex(text),
    itemId: testId(item),
    version: text === null ? deletion : fileCapture(text, key),
  }))
  for (const { version, ...entry } of entries) await stageOne(journal, handle, entry, version)
  return { stage: handle, entries: entries.map(({ version: _, ...entry }) => entry) }
}

test('a scan is taken as a whole, and only while the journal is as it was', async () => {
  const { journal, run } = await openChecked()
  await journal.capture(testId(1), 'file', fileCapture('one', '/1.md'))
  await journal.capture(testId(2), 'file', fileCapture('two', '/2.md'))
  const seen = await journal.observation(run, LIMIT)
  expect(seen.items.map(({ itemId, generation, blocked }) => [itemId, generation, blocked])).toEqual([
    [testId(1), 1, false],
    [testId(2), 1, false],
  ])
  expect(seen.incoming).toEqual([
    { itemId: testId(50), metadataCiphertext: fileCapture('', '/remote.md').metadataCiphertext },
  ])

  const files = { '/1.md': [1, 'one, longer'], '/2.md': [2, null], '/3.md': [3, 'new'], '/4.md': [4, 'x'] } as const
  const commit = await stage(journal, seen.stagingToken, { ...files } as never)
  const moves = [{ id: testId(300), digest: sha256Hex('move') }]
  const take = (token: string, at = run) => journal.captureObservation(at, token, commit, LIMIT, moves)

  await journal.capture(testId(4), 'file', fileCapture('x', '/4.md'))
  await expect(take(seen.token)).rejects.toThrow('observation-changed')
  const { token } = await journal.observation(run, LIMIT)
  const wrong = { ...commit, entries: commit.entries.map((entry) => ({ ...entry, source: 'other' })) }
  await expect(journal.captureObservation(run, token, wrong, LIMIT)).rejects.toThrow('stale-or-invalid-stage')
  await expect(journal.captureObservation(run, token, commit, 3)).rejects.toThrow('invalid-observation')
  await take(token)

  const after = await journal.observation(run, LIMIT)
  expect(
    after.items.map(({ generation, kind, metadataCiphertext, lastMetadataCiphertext }) => [
      generation,
      kind,
      metadataCiphertext === lastMetadataCiphertext,
    ]),
  ).toEqual([
    [2, 'put', true],
    [2, 'delete', false],
    [1, 'put', true],
    [1, 'put', true],
  ])
  const current = (await journal.item(run, testId(1)))?.current
  expect(current).toEqual(fileCapture('one, longer', '/1.md'))
  expect(await journal.staging.existing('observation')).toBeNull()
  expect(await journal.localMoveReceipt(run, testId(300))).toBe(moves[0]!.digest)
  const nothing = { stage: null, entries: [] }
  await expect(journal.captureObservation(run, after.token, nothing, LIMIT, moves)).rejects.toThrow(
    'local-move-already-captured',
  )
})

test('what was staged serves the next run, unless something has changed', async () => {
  const { journal, run } = await openChecked()
  const seen = await journal.observation(run, LIMIT)
  const { stage: first } = await stage(journal, seen.stagingToken, { '/1.md': [1, 'one'] })
  const next = await journal.beginRun()
  const again = await journal.observation(next, LIMIT)
  expect([again.token === seen.token, again.stagingToken === seen.stagingToken]).toEqual([false, true])
  expect(await journal.staging.begin('observation', again.stagingToken)).toEqual(first)
  expect((await journal.staging.entries(first)).get('/1.md')).toMatchObject({ itemId: testId(1) })
  await journal.staging.begin('observation', 'another state')
  await expect(journal.staging.entries(first)).rejects.toThrow('Sync staging: stale-or-invalid-stage')
})

test('nothing is captured over an item that a change is being applied to', async () => {
  const { journal, handle, run } = await openChecked()
  handle
    .prepare(
      "INSERT INTO sf_apply_intents VALUES (?,1,?,0,0,NULL,NULL,NULL,'/old.md','/remote.md','review','diverged')",
    )
    .run(testId(400), testId(50))
  const plan = { changes: [{ path: '/kept.md' }], guards: [{ path: '/x', logicalPath: '/remote.md' }] }
  handle
    .prepare("INSERT INTO sf_resolutions VALUES (?,?,?,'prepared',NULL)")
    .run(testId(401), testId(400), JSON.stringify(plan))
  const { token, reservedPaths } = await journal.observation(run, LIMIT)
  expect(reservedPaths).toEqual(['/kept.md', '/old.md', '/remote.md'])
  const commit = await stage(journal, 'scan', { '/remote.md': [50, 'local'], '/1.md': [1, 'one'] })
  await expect(journal.captureObservation(run, token, commit, LIMIT)).rejects.toThrow('observation-recovery-active')
  expect(await journal.item(run, testId(1))).toBeNull()
  expect(await journal.fileApplyScope(run, testId(50))).toEqual({ metadata: [], paths: ['/old.md', '/remote.md'] })
})

test('a local file gives its identity up to the one received for its path', async () => {
  const { journal, run } = await openChecked()
  const local = fileCapture('local', '/remote.md')
  const { leaf } = local.pathClaim!
  await journal.capture(testId(1), 'file', local)
  expect(await journal.unpublishedAtPath(run, leaf, testId(50))).toMatchObject({ itemId: testId(1), baseRevision: 0 })
  expect(await journal.unpublishedAtPath(run, leaf, testId(1))).toBeNull()
  const adopt = (capture = local) => journal.adoptPathIdentity(run, 1, testId(1), 1, capture)
  await expect(adopt(fileCapture('local', '/other.md'))).rejects.toThrow('invalid-path-adoption')
  await adopt()
  await expect(adopt()).rejects.toThrow('adoption-source-changed')

  expect((await journal.item(run, testId(50)))?.current).toEqual(local)
  await expect(journal.capture(testId(1), 'file', fileCapture('later'))).rejects.toThrow('identity-superseded')
  expect((await journal.observation(run, LIMIT)).items.map(({ itemId }) => itemId)).toEqual([testId(50)])
  expect(await journal.filePathOwners(run, leaf)).toEqual([{ itemId: testId(50), metadata: local.metadataCiphertext }])
})

test('a file on its way to the cloud vault keeps its identity', async () => {
  const { journal, run } = await openChecked()
  const local = fileCapture('local', '/remote.md')
  await journal.capture(testId(1), 'file', local)
  const operation = await prepareOne(journal, run, testId(1), testId(100), testId(101))
  const adopt = () => journal.adoptPathIdentity(run, 1, testId(1), 1, local)
  await expect(adopt()).rejects.toThrow('adoption-requires-settled-create')
  await acknowledgeOne(journal, run, testId(100), accepted(operation!, 2))
  await expect(adopt()).rejects.toThrow('adoption-source-changed')
  for (const item of [2, 3]) await journal.capture(testId(item), 'file', local)
  const { leaf } = local.pathClaim!
  await expect(journal.unpublishedAtPath(run, leaf, testId(9))).rejects.toThrow('ambiguous-path-identity')
  expect((await journal.filePathOwners(run, leaf)).map(({ itemId }) => itemId)).toEqual([testId(1), testId(2)])
})
