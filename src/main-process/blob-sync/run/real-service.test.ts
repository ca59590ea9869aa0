import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { Fetcher } from '#shared/sync/service/index.ts'
import { plainClient } from '#tests/sync-service/plain-client.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createSyncDevice } from './fixtures/sync-device.ts'

let service: SyncService
const { send, newAccount } = plainClient(() => service)
/** `fetch` does not trust the service's certificate. */
const fetcher: Fetcher = async (url, { method, headers, body }) => {
  const path = url.slice(service.origin.length)
  const answer = await send(method!, path, headers as Record<string, string>, body as string | undefined)
  return new Response(Uint8Array.from(answer.bytes), { status: answer.status })
}

beforeAll(async () => {
  service = await startSyncService(tempFolder())
})
afterAll(() => service.stop())
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))

/** Devices of one account, on one cloud vault. */
async function startDevices(count: number) {
  const { token } = await newAccount()
  const authorization = `Bearer ${token}`
  const type = { 'content-type': 'application/json' }
  const { body } = await send('POST', '/api/vaults', { authorization, ...type }, JSON.stringify({ name: 'Notes' }))
  const options = { transport: undefined, vaultId: body.id, workerUrl: service.origin, sessionToken: token, fetcher }
  return Array.from({ length: count }, () => {
    const folder = join(tempFolder(), randomUUID())
    for (const name of ['vault', 'data']) mkdirSync(join(folder, name), { recursive: true })
    const device = createSyncDevice(undefined, join(folder, 'vault'), join(folder, 'data'))
    return { ...device, sync: () => device.sync({ ...options, skipStateSync: false }) }
  }) as [ReturnType<typeof createSyncDevice>, ReturnType<typeof createSyncDevice>]
}

test('two devices keep files, names, captures and each other’s edits through the service', async () => {
  const [a, b] = await startDevices(2)
  a.write('/Plans/note.md', 'one\ntwo\nthree\n')
  a.write('/Plans/latin.md', Uint8Array.of(0x61, 0xe4, 0x62))
  a.write('/picture.png', new Uint8Array(300_000).fill(7))
  await a.db.run(
    `INSERT INTO inbox_captures (id, canonical_id, kind, source, raw_input, title, preview_json, actions_json,
       object_json, captured_at, last_seen_at, created_at, updated_at)
     VALUES ('1', '1', 'text', '', '', 'caught', '', '', '', '', '', 5, 5)`,
  )
  const first = await a.sync()
  expect(first.push).toMatchObject({ uploaded: [{}, {}, {}], failed: [] })
  await b.sync()
  expect(b.files()).toEqual(['/Plans/latin.md', '/Plans/note.md', '/picture.png'])
  expect(b.bytes('/Plans/latin.md')).toEqual(a.bytes('/Plans/latin.md'))
  expect(await b.db.query('SELECT title FROM inbox_captures')).toEqual([{ title: 'caught' }])

  a.write('/Plans/note.md', 'ONE\ntwo\nthree\n')
  b.write('/Plans/note.md', 'one\ntwo\nTHREE\n')
  await a.sync()
  await b.sync()
  await a.sync()
  for (const device of [a, b]) expect(device.read('/Plans/note.md')).toBe('ONE\ntwo\nTHREE\n')

  b.rename('/Plans', '/Done')
  b.remove('/picture.png')
  await b.sync()
  await a.sync()
  expect(a.files()).toEqual(['/Done/latin.md', '/Done/note.md'])
  const idle = await a.sync()
  expect(idle.push).toMatchObject({ uploaded: [], deleted: [], failed: [] })
  expect(idle.pull).toMatchObject({ downloaded: [], failed: [] })
  expect(idle.stateSync).toMatchObject({ pushed: 0, applied: 0 })
})
