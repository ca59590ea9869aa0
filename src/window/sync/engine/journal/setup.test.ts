import { expect, test } from 'vitest'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { SYNC_TREE_LIMITS } from '#shared/sync/tree/index.ts'
import {
  changeOf,
  deletion,
  fileCapture,
  openTestJournal,
  stageOne,
  testBinding as binding,
  testId,
} from '#tests/journal-database.ts'
import { type CheckpointItem, SYNC_PROTOCOL_ID } from '../protocol/index.ts'
import {
  type ConnectionPreviewRecord,
  createSetupPlan,
  jsonDigest,
  type RemoteFileItem,
  reviseSetupPlan,
  type SetupPlan,
  type SetupTarget,
} from '../setup/index.ts'
import { checkpointChanges } from './checkpoints.ts'
import type { SyncJournal } from './sync-journal.ts'

const created: SetupTarget = { kind: 'new', request: { operationId: testId(900), name: 'Notes' } }
const existing: SetupTarget = { kind: 'existing', scope: binding.scope }
const receipt = {
  protocol: SYNC_PROTOCOL_ID,
  accountId: binding.accountId,
  operationId: testId(900),
  vaultId: binding.scope.vaultId,
  name: 'Notes',
  createdAt: 1,
}

function previewOf(
  target: SetupTarget,
  texts: Record<string, string>,
  remote: { items: RemoteFileItem[]; headRevision: number } = { items: [], headRevision: 0 },
): ConnectionPreviewRecord {
  const files = Object.entries(texts).map(([path, text]) => ({ path, bytes: text.length, sha256: sha256Hex(text) }))
  const { accountId, serverOrigin } = binding
  const bytes = files.reduce((sum, file) => sum + file.bytes, 0)
  const preview: Omit<ConnectionPreviewRecord, 'digest'> = {
    format: 'yorv-sync-preview/1',
    account: { accountId, serverOrigin },
    root: { canonicalPath: '/vault', identity: 'desktop:1:2:3' },
    target,
    remoteName: 'Notes',
    settings: { excludedPaths: [], scanLimits: SYNC_TREE_LIMITS },
    local: { files: files.length, bytes, digest: jsonDigest(files) },
    remote: { files: 0, deleted: 0, bytes: 0, digest: jsonDigest(remote), ...remote },
    entries: files.map((local) => ({
      path: local.path,
      classification: 'local_only',
      attachment: false,
      local,
      remote: null,
    })),
    counts: { identical: 0, collision: 0, local_only: files.length, remote_only: 0, remote_deleted: 0, attachments: 0 },
    transfers: { uploadBytes: 0, downloadBytes: 0, reviewLocalBytes: 0, reviewRemoteBytes: 0 },
    issues: [],
    approvable: true,
  }
  return { ...preview, digest: jsonDigest(preview) }
}

let lastId = 0
const newId = () => testId(++lastId)

async function approve(journal: SyncJournal, plan: SetupPlan, texts: Record<string, string>, prior?: string) {
  const stage = await journal.beginSetupPreparation(plan, prior)
  for (const { path, itemId } of plan.files) {
    const text = texts[path]!
    await stageOne(journal, stage, { key: path, source: sha256Hex(text), itemId }, fileCapture(text, path))
  }
  await expect(journal.setPaused(false)).rejects.toThrow('setup-not-active')
  return journal.prepareSetup(plan, stage, prior)
}

async function openPaused() {
  const opened = await openTestJournal()
  await opened.journal.setPaused(true)
  return opened
}

test('a folder is connected to a new cloud vault', async () => {
  const { journal } = await openPaused()
  const texts = { '/1.md': 'one', '/2.md': 'two' }
  const plan = createSetupPlan(previewOf(created, texts), binding, newId)
  expect(await journal.setup()).toBeNull()
  await approve(journal, plan, texts)
  expect(await journal.setup()).toEqual({ plan, state: 'prepared', remote: null })
  await expect(journal.beginRun()).rejects.toThrow('binding-not-active')
  await expect(journal.beginSetupPreparation(plan)).rejects.toThrow('setup-requires-empty-paused-journal')

  const stage = await journal.staging.begin('setup-remote', plan.digest)
  await expect(journal.activateSetup(plan.digest, [], stage, [])).rejects.toThrow('setup-remote-not-created')
  await journal.rememberSetupRemote(receipt)
  expect(await journal.rememberSetupRemote(receipt)).toEqual(receipt)
  await expect(journal.rememberSetupRemote({ ...receipt, createdAt: 2 })).rejects.toThrow('setup-remote-changed')
  await journal.activateSetup(plan.digest, [], stage, [])
  await journal.activateSetup(plan.digest, [], stage, [])
  expect(await journal.status()).toMatchObject({ mode: 'active', setup: 'active', checked: true, localPending: 2 })
  expect(await journal.outgoing(await journal.beginRun())).toEqual(plan.files.map(({ itemId }) => itemId))
})

test('approving again replaces the files of the earlier approval', async () => {
  const { journal } = await openPaused()
  const before = { '/1.md': 'one', '/2.md': 'two' }
  const plan = createSetupPlan(previewOf(created, before), binding, newId)
  await approve(journal, plan, before)
  const after = { '/2.md': 'two, longer', '/3.md': 'three' }
  const revised = reviseSetupPlan(plan, previewOf(existing, after), newId)
  await expect(journal.beginSetupPreparation(revised, plan.digest)).rejects.toThrow('setup-remote-not-created')
  await journal.rememberSetupRemote(receipt)
  await approve(journal, revised, after, plan.digest)
  expect(await journal.setup()).toEqual({ plan: revised, state: 'prepared', remote: receipt })
  await expect(journal.beginSetupPreparation(revised, plan.digest)).rejects.toThrow('setup-approval-changed')

  await journal.activateSetup(revised.digest, [], await journal.staging.begin('setup-remote', revised.digest), [])
  const run = await journal.beginRun()
  expect(await journal.outgoing(run)).toEqual(revised.files.map(({ itemId }) => itemId))
  expect((await journal.item(run, plan.files[0]!.itemId))?.current).toEqual(deletion)
  expect((await journal.item(run, plan.files[1]!.itemId))?.current).toEqual(fileCapture('two, longer', '/2.md'))
})

test.each(['checkpoint', 'history'])('the cloud vault’s files are taken in from its %s', async (source) => {
  const { journal } = await openPaused()
  const [kept, gone] = [testId(801), testId(802)]
  const remote = fileCapture('remote', '/kept.md')
  const put = changeOf(1, kept, remote)
  const lastPut = changeOf(2, gone, fileCapture('gone', '/gone.md'))
  const head = changeOf(3, gone, deletion, 2)
  const checkpoint = [
    { head: put, lastPut: null },
    { head, lastPut },
  ] as CheckpointItem[]
  const changes = checkpointChanges(checkpoint).toSorted((one, other) => one.revision - other.revision)
  const items = [put, head].map(({ itemId, revision, kind }) => ({
    itemId,
    revision,
    kind,
    path: itemId === kept ? '/kept.md' : '/gone.md',
    bytes: 6,
    sha256: sha256Hex('remote'),
    ciphertextBytes: kind === 'put' ? 6 : 0,
  }))
  const plan = createSetupPlan(previewOf(existing, {}, { items, headRevision: 3 }), binding, newId)
  await approve(journal, plan, {})

  const stage = await journal.staging.begin('setup-remote', plan.digest)
  const activate = (found = changes) =>
    journal.activateSetup(plan.digest, found, stage, source === 'checkpoint' ? checkpoint : undefined)
  await expect(activate()).rejects.toThrow('stale-or-invalid-stage')
  const entry = { key: '1', source: sha256Hex(JSON.stringify(put)), itemId: kept }
  await stageOne(journal, stage, entry, { ...remote, ciphertext: new TextEncoder().encode('damage') })
  await expect(activate()).rejects.toThrow('incoming-mismatch')
  await stageOne(journal, stage, entry, remote)
  await expect(activate(changes.slice(1))).rejects.toThrow('setup-remote-changed')
  expect(await journal.status()).toMatchObject({ mode: 'paused', setup: 'prepared', received: 0 })

  await activate()
  expect(await journal.status()).toMatchObject({ setup: 'active', received: 3, applied: 0, localPending: 0 })
  const run = await journal.beginRun()
  expect(await journal.inbox(run)).toEqual([put])
  expect(await journal.hasIncomingAncestor(run, 1, 0)).toBe(true)
  const [deleted] = (await journal.observation(run, 100)).items
  expect(deleted).toMatchObject({ itemId: gone, kind: 'delete' })
  expect(atob(deleted!.lastMetadataCiphertext!)).toBe('/gone.md')
})
