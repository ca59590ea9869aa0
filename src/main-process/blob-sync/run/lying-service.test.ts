import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { blobLies } from '#tests/sync-service/blob-lies.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { protectionReplacementIntents } from '../protection-replacements.ts'
import { startServiceDevices } from './fixtures/service-devices.ts'

let service: SyncService
let lies: ReturnType<typeof blobLies>
beforeAll(async () => {
  service = await startSyncService(tempFolder())
  lies = blobLies(service)
})
afterAll(async () => {
  lies.close()
  await service.stop()
})
beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

/** Two devices with notes of two versions each, one of which was protected since. */
async function play() {
  const { vaultId, devices } = await startServiceDevices(service, 2)
  const [a, b] = devices
  async function sync(times = 1) {
    const failed = new Set<string>()
    for (let round = 0; round < times; round++)
      for (const device of devices) {
        const { pull, push } = await device.sync()
        for (const { path, code } of [...pull.failed, ...push.failed]) failed.add(`${path}: ${code}`)
      }
    return [...failed]
  }
  const idOf = async (path: string) =>
    (await a.db.query<{ blob_id: string }>('SELECT blob_id FROM sync_state WHERE file_path = ?', [path]))[0]!.blob_id

  for (const name of ['diary', 'list', 'other', 'plan']) a.write(`/${name}.md`, `${name}: old\nend\n`)
  await sync()
  const [plan, list, diary] = [await idOf('/plan.md'), await idOf('/list.md'), await idOf('/diary.md')]
  const backUp = lies.backUp(vaultId)
  const old = { plan: lies.keep(plan), diary: lies.keep(diary) }
  for (const name of ['plan', 'list']) a.write(`/${name}.md`, `${name}: new\nend\n`)
  a.write('/diary.md.yorv-lock', 'sealed')
  a.remove('/diary.md')
  const replacement = { createdPaths: ['/diary.md.yorv-lock'], deletedPaths: ['/diary.md'] }
  await protectionReplacementIntents.add(a.db, vaultId, replacement)
  expect(await sync(2)).toEqual([])
  return { a, b, sync, vaultId, plan, list, diary, backUp, old }
}

type Played = Awaited<ReturnType<typeof play>>

const show = ({ vaultId }: Played, id: string, file: Parameters<typeof lies.show>[2]) => lies.show(vaultId, id, file)

test.each<[string, (played: Played) => void, told?: string]>([
  ['another note as this one', (p) => show(p, p.plan, lies.keep(p.list)), '/plan.md: remote_identity_mismatch'],
  ['a note as a new one', (p) => show(p, randomUUID(), lies.keep(p.list)), '/list.md: remote_identity_mismatch'],
  ['an older version', (p) => show(p, p.plan, p.old.plan)],
  ['the readable form of a protected note', (p) => show(p, p.diary, p.old.diary)],
  ['nothing of the last write', (p) => lies.takeBack(p.plan)],
  ['what it had in a backup', (p) => p.backUp()],
])('a service that shows %s takes no word from two devices that go on writing', async (_lie, lie, told) => {
  const played = await play()
  const { a, b, sync } = played
  lie(played)
  a.write('/plan.md', 'plan: new\nend\nof a\n')
  b.write('/plan.md', 'of b\nplan: new\nend\n')
  b.write('/other.md', 'other: new\nend\n')
  expect(await sync(3)).toEqual(told ? [told] : [])
  for (const device of [a, b]) {
    expect(Object.fromEntries(device.files().map((path) => [path, device.read(path)]))).toEqual({
      '/diary.md.yorv-lock': 'sealed',
      '/list.md': 'list: new\nend\n',
      '/other.md': 'other: new\nend\n',
      '/plan.md': 'of b\nplan: new\nend\nof a\n',
    })
  }
})

test('damaged metadata of one note stops only this note, and each device keeps its own words', async () => {
  const played = await play()
  const { a, b, sync } = played
  show(played, played.plan, { ...lies.keep(played.plan), metadata: lies.damaged(played.old.plan) })
  for (const [name, device] of Object.entries({ a, b })) {
    device.write('/plan.md', `plan: new\nof ${name}\n`)
    device.write(`/${name}.md`, name)
  }
  expect(await sync(2)).toEqual([`<blob:${played.plan}>: unknown`, '/plan.md: conflict'])
  for (const [name, device] of Object.entries({ a, b })) {
    expect([device.read('/a.md'), device.read('/b.md')]).toEqual(['a', 'b'])
    expect(device.read('/plan.md')).toBe(`plan: new\nof ${name}\n`)
  }
})

test('an older content under a new version changes no text, and the right one follows', async () => {
  const played = await play()
  const { a, b, sync } = played
  b.write('/plan.md', 'plan: newest\nend\n')
  await b.sync()
  show(played, played.plan, { ...lies.keep(played.plan), content: played.old.plan.content })
  const { pull } = await a.sync()
  expect(pull.failed).toEqual([{ path: '/plan.md', code: 'unknown' }])
  expect(a.read('/plan.md')).toBe('plan: new\nend\n')
  await b.sync()
  expect(await sync()).toEqual([])
  for (const device of [a, b]) expect(device.read('/plan.md')).toBe('plan: newest\nend\n')
})

test('a note is sent again although others have written much since the service was restored from a backup', async () => {
  const { a, b, sync, vaultId } = await play()
  const restore = lies.backUp(vaultId)
  a.write('/plan.md', 'plan: newest\nend\n')
  await a.sync()
  restore()
  for (const name of ['one', 'two', 'three']) b.write(`/${name}.md`, name)
  await b.sync()
  a.write('/plan.md', 'plan: newest\nend\nof a\n')
  await sync(3)
  expect(await sync()).toEqual([])
  for (const device of [a, b]) expect(device.read('/plan.md')).toBe('plan: newest\nend\nof a\n')
})

test('a note that was refused once, for whatever reason, is sent by a later run', async () => {
  const { a, b, sync } = await play()
  const refusals = [
    [401, 'auth'],
    [403, 'auth'],
    [404, 'not_found'],
    [404, 'remote_object_missing'],
    [409, 'conflict'],
    [413, 'storage_quota_exceeded'],
    [429, 'busy'],
    [500, 'server'],
  ] as const
  for (const [status, code] of refusals) {
    service.play({ fault: { kind: 'refuse', status, code }, endpoint: 'uploadBlob' })
    const text = `plan: ${status} ${code}\n`
    a.write('/plan.md', text)
    const { push } = await a.sync()
    expect(push.failed).toHaveLength(1)
    expect(await sync()).toEqual([])
    expect([b.files(), b.read('/plan.md')]).toEqual([a.files(), text])
  }
})

test('deleted notes and the readable forms of renamed protected ones do not come back', async () => {
  const played = await play()
  const { a, b, sync, plan, diary, old } = played
  a.rename('/diary.md.yorv-lock', '/moved.md.yorv-lock')
  a.remove('/plan.md')
  expect(await sync(2)).toEqual([])
  show(played, diary, old.diary)
  show(played, plan, old.plan)
  expect(await sync(2)).toEqual([])
  for (const device of [a, b]) expect(device.files()).toEqual(['/list.md', '/moved.md.yorv-lock', '/other.md'])
  // Once the whole list is read again, both are deleted again, so that no new device gets them either.
  const restore = lies.backUp(played.vaultId)
  a.write('/other.md', 'newer')
  expect(await sync()).toEqual([])
  restore()
  expect(await sync(2)).toEqual([])
  expect(b.read('/other.md')).toBe('newer')
  const live = service.blobs.list(played.vaultId).filter(({ deletedAt }) => deletedAt === null)
  expect(live).toHaveLength(3)
})
