import { unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { connectingTo, newVault, read, write } from '#tests/sync-engine/connected-device.ts'
import { newSession } from '#tests/sync-engine/engine-device.ts'
import { newInbox } from '#tests/sync-engine/small-inbox.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { failureCode } from '../control/failure-code.ts'
import { syncErrorMessage } from '../control/sync-texts.ts'

let service: SyncService
beforeAll(async () => {
  service = await startSyncService(tempFolder())
})
afterAll(() => service.stop())
const connect = connectingTo(() => service)
type Device = Awaited<ReturnType<typeof connect>>

const PLAN = 'Sow peas.\n\nMow the lawn.\n'
const byA = (text: string) => text.replace('peas', 'peas and beans')
const byB = (text: string) => text.replace('the lawn', 'the lawn on Friday')

/** A has protected its diary and then changed its plan, and B knows of neither. */
async function twoDevices() {
  const session = await newSession(service)
  const a = await connect(session, { 'Plan.md': PLAN, 'Diary.md': 'secret', 'Tea.md': 'tea' }, newVault('Notes'))
  await a.sync()
  const { scope } = a.entry.binding
  const b = await connect(session, {}, { kind: 'existing', scope })
  await b.sync()
  unlinkSync(join(a.folder, 'Diary.md'))
  write(a.folder, { 'Diary.md.yorv-lock': 'sealed' })
  await a.sync()
  write(a.folder, { 'Plan.md': byA(PLAN) })
  await a.sync()
  return { session, a, b, scope, vault: scope.vaultId }
}

test.each<[string, (vault: string) => void]>([
  ['all first versions', (vault) => service.lies.showFirstVersions(vault)],
  ['an older content', (vault) => service.lies.mixWithOlder(vault, 'content')],
  ['an older file', (vault) => service.lies.mixWithOlder(vault, 'file')],
  ['older metadata', (vault) => service.lies.mixWithOlder(vault, 'metadata')],
  ['the content of another file', (vault) => service.lies.mixWithAnother(vault, 'content')],
])('both edits stay if the service shows %s', async (_, lie) => {
  const { session, a, b, scope, vault } = await twoDevices()
  lie(vault)
  write(b.folder, { 'Plan.md': byB(PLAN), 'Tea.md': 'green tea' })
  for (const device of [b, a, b, a]) await device.sync()
  const expected = { 'Diary.md.yorv-lock': 'sealed', 'Plan.md': byA(byB(PLAN)), 'Tea.md': 'green tea' }
  for (const device of [a, b]) {
    expect((await device.sync()).state).toBe('caught_up')
    expect(read(device.folder)).toEqual(expected)
  }
  const c = await connect(session, {}, { kind: 'existing', scope })
  await c.sync()
  expect(read(c.folder)).toEqual(expected)
  await Promise.all([a, b, c].map(({ runtime }) => runtime.close()))
})

test.each<[string, (vault: string) => void]>([
  ['damaged metadata', (vault) => service.lies.damageMetadata(vault)],
  ['another file', (vault) => service.lies.mixWithAnother(vault, 'file')],
])('%s in the place of a version hold up its own file alone, until the next edit', async (_, lie) => {
  const { a, b, vault } = await twoDevices()
  lie(vault)
  write(b.folder, { 'Plan.md': byB(PLAN), 'Tea.md': 'green tea' })
  for (const device of [b, a, b]) await device.sync()
  expect((await b.sync()).waitingFile).toEqual({ code: 'file-waits', path: '/Plan.md' })
  expect(read(a.folder)).toEqual({ 'Diary.md.yorv-lock': 'sealed', 'Plan.md': byA(PLAN), 'Tea.md': 'green tea' })
  expect(read(b.folder)).toMatchObject({ 'Diary.md.yorv-lock': 'sealed', 'Plan.md': byB(PLAN) })
  write(a.folder, { 'Plan.md': `${byA(PLAN)}\nRest.\n` })
  for (const device of [a, b, a]) expect((await device.sync()).state).toBe('caught_up')
  for (const { folder } of [a, b]) expect(read(folder)['Plan.md']).toBe(`${byA(byB(PLAN))}\nRest.\n`)
  await Promise.all([a, b].map(({ runtime }) => runtime.close()))
})

test('old versions that come while a note is in conflict take the place of neither text', async () => {
  const { a, b, vault } = await twoDevices()
  write(b.folder, { 'Plan.md': PLAN.replace('peas', 'kale') })
  expect((await b.sync()).state).toBe('attention')
  service.lies.showFirstVersions(vault)
  for (const device of [b, a, b, a]) await device.sync()
  expect(read(a.folder)).toMatchObject({ 'Plan.md': byA(PLAN) })
  expect(read(b.folder)).toMatchObject({ 'Plan.md': PLAN.replace('peas', 'kale') })
  const { journal, reconcile } = b.lease
  const run = await journal.beginRun()
  const [conflict] = await reconcile.list(run)
  const { versions, remoteRevision } = (await reconcile.preview(run, conflict!.id))!
  const remote = versions.find(({ labels }) => labels.includes(`Remote version ${remoteRevision}`))!
  expect(new TextDecoder().decode(remote.plaintext!)).toBe(byA(PLAN))
  await Promise.all([a, b].map(({ runtime }) => runtime.close()))
})

/** What the user is told when the device has synced. */
const toldBy = (device: Device) =>
  device.sync().then(
    ({ blockedReason, waitingFile }) => blockedReason ?? waitingFile?.code ?? null,
    (error: unknown) => failureCode(error),
  )

test.each<[string, (vault: string, a: Device) => unknown]>([
  ['confirms a version that it does not store', () => service.lies.forgetNext()],
  ['loses the last version', async (vault, a) => service.lies.loseLast((await a.sync()) && vault)],
])('a device says what to do for as long as it knows more than a service that %s', async (_, lie) => {
  const { session, a, b, scope, vault } = await twoDevices()
  await b.sync()
  write(a.folder, { 'New.md': 'new' })
  await lie(vault, a)
  const shown = async () => syncErrorMessage((await toldBy(a)) ?? '')
  expect(await shown()).toContain('Stop syncing this folder, then connect it again.')
  // The other device gets the lost number.
  write(b.folder, { 'One.md': 'one' })
  await b.sync()
  write(b.folder, { 'Two.md': 'two' })
  await b.sync()
  for (let count = 0; count < 2; count++) {
    expect(await shown()).toContain('Stop syncing this folder, then connect it again.')
  }
  await a.runtime.close()
  const again = await connect(session, read(a.folder), { kind: 'existing', scope })
  for (const device of [again, b]) await device.sync()
  expect(read(b.folder)).toMatchObject({ 'New.md': 'new', 'One.md': 'one', 'Two.md': 'two' })
  expect(read(again.folder)).toEqual(read(b.folder))
  await Promise.all([again, b].map(({ runtime }) => runtime.close()))
})

test.each([
  ['vault_disabled', 'vault_disabled'],
  ['item_type_mismatch', 'item_type_mismatch'],
  ['candidate_unavailable', 'candidate_unavailable'],
  ['object_unavailable', 'object_unavailable'],
  ['quota_exceeded', 'quota_exceeded'],
  // These two need the user only if they last.
  ['stale_revision', null],
  ['path_occupied', null],
])('a note that is refused as %s is sent later', async (reason, code) => {
  const { a, b } = await twoDevices()
  service.lies.refuseNext(reason)
  write(a.folder, { 'Plan.md': `${byA(PLAN)}\nRest.\n` })
  expect(await toldBy(a)).toBe(code)
  write(b.folder, { 'Plan.md': byB(PLAN), 'Tea.md': 'green tea' })
  for (const device of [b, a, b]) expect((await device.sync()).state).toBe('caught_up')
  for (const { folder } of [a, b]) {
    const texts = { 'Plan.md': `${byA(byB(PLAN))}\nRest.\n`, 'Tea.md': 'green tea' }
    expect(read(folder)).toEqual({ 'Diary.md.yorv-lock': 'sealed', ...texts })
  }
  await Promise.all([a, b].map(({ runtime }) => runtime.close()))
})

test('the user is told of a note that is refused again and again', async () => {
  const { a } = await twoDevices()
  service.lies.refuseNext(...Array.from({ length: 50 }, () => 'stale_revision'))
  write(a.folder, { 'Plan.md': `${byA(PLAN)}\nRest.\n` })
  a.lease.invalidateObservation()
  const pass = () => a.lease.sync(false, () => {})
  for (let count = 0; count < 3; count++) await pass()
  expect((await pass()).waitingFile).toEqual({ code: 'file-waits', path: '/Plan.md' })
  service.lies.refuseNone()
  expect((await a.sync()).state).toBe('caught_up')
  await a.runtime.close()
})

test.each<[string, (vault: string) => void]>([
  ['metadata', (vault) => service.lies.damageMetadata(vault, 'state')],
  ['content', (vault) => service.lies.mixWithOlder(vault, 'content', 'state')],
])('a capture with damaged %s holds up nothing else, and goes on with its next change', async (_, lie) => {
  const session = await newSession(service)
  const mine = newInbox({ title: 'tea', detail: 'green' })
  const a = await connect(session, { 'Plan.md': PLAN }, newVault('Inbox'), mine)
  await a.sync()
  const { scope } = a.entry.binding
  const other = newInbox(null)
  const b = await connect(session, {}, { kind: 'existing', scope }, other)
  await b.sync()
  mine.inbox.row = { ...mine.inbox.row, title: 'black tea' }
  await a.sync()
  lie(scope.vaultId)
  write(a.folder, { 'Plan.md': byA(PLAN) })
  await a.sync()
  other.inbox.row = { ...other.inbox.row, detail: 'hot' }
  expect(await toldBy(b)).toBe('file-waits')
  expect(read(b.folder)).toEqual({ 'Plan.md': byA(PLAN) })
  mine.inbox.row = { ...mine.inbox.row, title: 'mint tea' }
  for (const device of [a, b, a]) expect((await device.sync()).state).toBe('caught_up')
  for (const { inbox } of [mine, other]) expect(inbox.row).toMatchObject({ title: 'mint tea', detail: 'hot' })
  await Promise.all([a, b].map(({ runtime }) => runtime.close()))
})
