import { randomBytes, randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createRootFileAccess, inspectSyncRoot } from '#main/vault/files/index.ts'
import type { FileApi } from '#shared/files/index.ts'
import { FOUNDATION_FILE_LIMITS, type SyncBinding } from '#shared/sync/binding/index.ts'
import { acknowledgeOne, journalDatabase, prepareOne } from '#tests/journal-database.ts'
import { newSyncAccount } from '#tests/sync-credentials.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { AttachmentCodec, FileCodec, RecordCodec } from '../codecs/index.ts'
import { SyncJournal } from '../journal/index.ts'
import { ENGINE_LIMITS, parseReservation, VaultCatalogue, VaultRemote } from '../protocol/index.ts'
import {
  activateBinding,
  ConnectionPreview,
  createSetupPlan,
  reviseSetupPlan,
  SetupPreparation,
  type SetupTarget,
  targetScope,
} from './index.ts'

const storage = tempFolder()
let service: SyncService

beforeAll(async () => {
  service = await startSyncService(storage)
})
afterAll(() => service.stop())

type Account = Awaited<ReturnType<typeof newSyncAccount>>

const newTarget = (name = 'Notes'): SetupTarget => ({ kind: 'new', request: { operationId: randomUUID(), name } })

/** A device with a folder, and the steps that connect it. */
async function newDevice({ account, requestOptions }: Account, vaultKey: Uint8Array, texts: Record<string, string>) {
  const folder = tempFolder()
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  for (const [path, text] of Object.entries(texts)) write(path, text)

  const root = await inspectSyncRoot(folder)
  const files = createRootFileAccess(folder, FOUNDATION_FILE_LIMITS)
  const codecs = {
    codec: new FileCodec(vaultKey, ENGINE_LIMITS),
    attachmentCodec: new AttachmentCodec(vaultKey, ENGINE_LIMITS),
    recordCodec: new RecordCodec(vaultKey, ENGINE_LIMITS),
  }
  const common = {
    ...codecs,
    withFiles: async <Result>(work: (api: FileApi) => Promise<Result>) => work(files),
    assertCurrent: async () => {},
  }
  const catalogue = new VaultCatalogue(account, requestOptions)
  const remoteOf = (target: SetupTarget) =>
    new VaultRemote({ ...account, scope: targetScope(target) }, ENGINE_LIMITS, requestOptions)

  const compare = (target: SetupTarget) =>
    new ConnectionPreview({
      ...common,
      account,
      root,
      target,
      protocolLimits: ENGINE_LIMITS,
      vaults: catalogue,
      transport: target.kind === 'existing' ? remoteOf(target) : undefined,
    })

  async function open(target: SetupTarget) {
    const binding: SyncBinding = {
      bindingId: randomUUID(),
      ...account,
      rootId: randomUUID(),
      scope: targetScope(target),
    }
    const journal = await SyncJournal.open(journalDatabase().db, binding, ENGINE_LIMITS)
    await journal.setPaused(true)
    const transport = remoteOf(target)
    return {
      binding,
      journal,
      transport,
      preparation: new SetupPreparation({ ...common, journal }),
      activate: () => activateBinding({ ...common, journal, transport, allocation: { binding, root } }),
    }
  }

  async function connect(target: SetupTarget) {
    const record = await compare(target).preview()
    const opened = await open(target)
    await opened.preparation.prepare(createSetupPlan(record, opened.binding, randomUUID))
    if (target.kind === 'new') await opened.journal.rememberSetupRemote(await catalogue.create(target.request))
    await opened.activate()
    return { record, ...opened }
  }
  return { folder, write, compare, open, connect, catalogue }
}

/** Publishes everything that waits in the journal. */
async function deliver({ journal, transport }: { journal: SyncJournal; transport: VaultRemote }) {
  const run = await journal.beginRun()
  for (const itemId of await journal.outgoing(run, 100)) {
    const operation = (await prepareOne(journal, run, itemId, randomUUID(), randomUUID()))!
    const { request, ciphertext } = operation
    parseReservation(await transport.reserve(request), request)
    await transport.upload(request, ciphertext!)
    await acknowledgeOne(journal, run, request.operationId, await transport.publish(request))
  }
}

test('a folder goes up to a new cloud vault, and from there to an empty and to a changed folder', async () => {
  const account = await newSyncAccount(service)
  const vaultKey = new Uint8Array(randomBytes(32))
  const texts = { 'a.md': 'one', 'Plans/b.md': 'two', '.yorv/attachments/c.pdf': 'three' }
  const first = await newDevice(account, vaultKey, { ...texts, '.yorv/config.json': 'private' })
  const target = newTarget()
  const connected = await first.connect(target)
  expect(connected.record).toMatchObject({ counts: { local_only: 3, attachments: 1 }, approvable: true })
  await connected.activate()
  await deliver(connected)
  expect((await first.catalogue.list()).vaults).toMatchObject([{ fileCount: 3 }])

  const existing: SetupTarget = { kind: 'existing', scope: targetScope(target) }
  const empty = await (await newDevice(account, vaultKey, {})).connect(existing)
  expect(empty.record).toMatchObject({ remoteName: 'Notes', counts: { remote_only: 3 }, remote: { headRevision: 3 } })
  expect(await empty.journal.status()).toMatchObject({ mode: 'active', setup: 'active', received: 3, observed: 3 })

  const changed = await newDevice(account, vaultKey, { 'a.md': 'one', 'Plans/b.md': 'other', 'd.md': 'four' })
  const { record, journal } = await changed.connect(existing)
  expect(record.counts).toMatchObject({ identical: 1, collision: 1, local_only: 1, remote_only: 1 })
  const run = await journal.beginRun()
  const ids = Object.fromEntries(record.entries.map(({ path, remote }) => [remote?.itemId, path]))
  const waiting = await journal.readyIncoming(run)
  // Nothing is left to do for what both sides have.
  expect(waiting.map(({ itemId }) => ids[itemId]).toSorted()).toEqual(['/.yorv/attachments/c.pdf', '/Plans/b.md'])
  expect((await journal.outgoing(run)).map((itemId) => ids[itemId])).toEqual([undefined])
})

test('who goes on writing while the folder is connected holds nothing up, and edits what both sides have', async () => {
  const account = await newSyncAccount(service)
  const vaultKey = new Uint8Array(randomBytes(32))
  const first = await newDevice(account, vaultKey, { 'a.md': 'one', 'c.md': 'three' })
  const target = newTarget()
  const connected = await first.connect(target)
  await deliver(connected)

  const existing: SetupTarget = { kind: 'existing', scope: targetScope(target) }
  const second = await newDevice(account, vaultKey, { 'a.md': 'one', 'b.md': 'two', 'c.md': 'three' })
  const opened = await second.open(existing)
  const comparison = second.compare(existing)
  const shown = await comparison.preview()
  const plan = createSetupPlan(shown, opened.binding, randomUUID)
  second.write('a.md', 'more')
  rmSync(join(second.folder, 'b.md'))
  await expect(comparison.revalidate(shown.digest)).rejects.toThrow('preview-changed')
  await expect(opened.preparation.prepare(plan)).rejects.toThrow('local-changed')
  second.write('b.md', 'more')
  await opened.preparation.prepare(plan)

  // It would otherwise be deleted in the cloud vault, too.
  rmSync(join(second.folder, 'c.md'))
  await expect(opened.activate()).rejects.toThrow('local-changed')
  const downloads = () => service.requests().filter(({ endpoint }) => endpoint === 'download').length
  const before = downloads()
  await expect(opened.activate()).rejects.toThrow('local-changed')
  expect(downloads()).toBe(before)

  second.write('c.md', 'three')
  const revised = reviseSetupPlan(plan, await comparison.preview(), randomUUID)
  expect(revised.files).toEqual(plan.files)
  await expect(opened.preparation.prepare(revised)).rejects.toThrow('setup-already-approved')
  await opened.activate()
  expect(await opened.journal.status()).toMatchObject({ mode: 'active', received: 2, applied: 2, conflicts: 0 })
  expect(await opened.journal.outgoing(await opened.journal.beginRun())).toHaveLength(2)
})

test('only a cloud vault that can be used is offered', async () => {
  const account = await newSyncAccount(service)
  const device = await newDevice(account, new Uint8Array(randomBytes(32)), {})
  const preview = (target: SetupTarget) => device.compare(target).preview()
  const target = newTarget('One')
  expect(await preview(target)).toMatchObject({ entries: [], approvable: true, remote: { headRevision: 0 } })
  const request = (target as SetupTarget & { kind: 'new' }).request
  const { vaultId } = await device.catalogue.create(request)
  await expect(preview(target)).rejects.toThrow('creation-already-exists')
  await expect(preview(newTarget('One'))).rejects.toThrow('vault-name-exists')
  const missing = { kind: 'existing', scope: { vaultId: randomUUID(), epoch: 1 } } as const
  await expect(preview(missing)).rejects.toThrow('remote-not-found')
  service.raiseEpoch(vaultId)
  await expect(preview({ kind: 'existing', scope: { vaultId, epoch: 1 } })).rejects.toThrow('remote-unavailable')
  for (const name of ['Two', 'Three']) await device.catalogue.create({ operationId: randomUUID(), name })
  await expect(preview(newTarget('Four'))).rejects.toThrow('vault-limit')
  rmSync(device.folder, { recursive: true })
})
