import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { startServiceDevices } from './fixtures/service-devices.ts'

let service: SyncService
beforeAll(async () => {
  service = await startSyncService(tempFolder())
})
afterAll(() => service.stop())
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))

test('two devices keep files, names, captures and each other’s edits through the service', async () => {
  const [a, b] = (await startServiceDevices(service, 2)).devices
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
