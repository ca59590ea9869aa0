import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { StatePullPage, StateSyncEntity } from '#shared/sync/service/index.ts'
import { createCallbackDb } from '../../database/callback-db.ts'
import { getTransactionScope } from '../../database/index.ts'
import { openConnection } from '../../database/open-connection.ts'
import type { Connection } from '../../database/types.ts'
import { createStateSyncObserver } from '../../database/write-observers.ts'
import { pullStateEntities, pushStateEntities, seedStateSyncQueue } from './index.ts'

const PAGE = 2
const vaultKey = new Uint8Array(32).fill(7)
const settings = {
  portableSettingsSnapshot: (given: object) => JSON.parse(JSON.stringify(given).replaceAll('sealed:', '')),
  sealSecret: (text: string) => `sealed:${text}`,
}

/** A service with one row for each key. The newer change wins, and every change gets the next position. */
function createService() {
  const entities = new Map<string, StateSyncEntity & { cursor: number }>()
  let position = 0
  return {
    entities,
    put: (entity: StateSyncEntity) => entities.set(entity.key, { ...entity, cursor: ++position }),
    client: {
      async push(_vaultId: string, sent: readonly StateSyncEntity[]) {
        const newer = sent.filter(({ key, updatedAt }) => updatedAt >= (entities.get(key)?.updatedAt ?? 0))
        for (const entity of newer) entities.set(entity.key, { ...entity, cursor: ++position })
        return { pushed: newer.length, cursor: position }
      },
      async pull(_vaultId: string, since: number): Promise<StatePullPage> {
        const later = [...entities.values()].filter(({ cursor }) => cursor > since).sort((a, b) => a.cursor - b.cursor)
        return { entities: later.slice(0, PAGE), hasMore: later.length > PAGE }
      },
    },
  }
}

let service: ReturnType<typeof createService>
const connections: Connection[] = []

function createDevice(vaultDir: string) {
  const connection = openConnection(':memory:')
  connections.push(connection)
  const db = createCallbackDb(getTransactionScope(connection))
  db.onWrite(createStateSyncObserver(db, () => 'cloud'))
  const context = { db, settings, vaultDir, vaultId: 'cloud', vaultKey, client: service.client }
  const setPreference = (key: string, value: unknown) =>
    connection.prepare('INSERT OR REPLACE INTO preferences VALUES (?, ?)').run(key, JSON.stringify(value))
  return {
    context,
    run: (sql: string, ...params: (string | number)[]) => db.run(sql, params),
    capture: (id: string, title: string, updatedAt: number, canonicalId = id) =>
      db.run(
        `INSERT INTO inbox_captures (id, canonical_id, kind, source, raw_input, title, preview_json, actions_json,
           object_json, captured_at, last_seen_at, promoted_note_path, note_path, created_at, updated_at)
         VALUES (?, ?, 'text', '', '', ?, '', '', '', '', '', ?, ?, 0, ?)`,
        [id, canonicalId, title, `${vaultDir}/${title}.md`, `${vaultDir}/${id}.md`, updatedAt],
      ),
    captures: () =>
      connection
        .prepare('SELECT id, title, promoted_note_path AS note FROM inbox_captures ORDER BY id')
        .all()
        .map((row) => Object.values(row as object).join(' ')),
    queued: () => connection.prepare('SELECT entity_key FROM state_sync_queue ORDER BY entity_key').pluck().all(),
    changeSettings: (_updatedAt: number, given: object) => setPreference('_sync.settings', { ...given, _updatedAt }),
    settings: () =>
      JSON.parse(
        connection.prepare("SELECT value FROM preferences WHERE key = '_sync.settings'").pluck().get() as string,
      ),
    async sync() {
      await seedStateSyncQueue(context, 'cloud')
      const { appliedEntityKeys } = await pullStateEntities(context)
      await pushStateEntities(context)
      return appliedEntityKeys
    },
  }
}

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  service = createService()
})
afterEach(() => {
  vi.restoreAllMocks()
  for (const connection of connections.splice(0)) connection.close()
})

test('captures reach another device, with their notes at its own place', async () => {
  const [a, b] = [createDevice('/home/a'), createDevice('/home/b')]
  for (const id of ['1', '2', '3']) await a.capture(id, `title ${id}`, 100)
  await b.capture('same', 'older', 50, '3')
  await a.sync()
  await b.sync()
  expect(b.captures()).toEqual(['1', '2', '3'].map((id) => `${id} title ${id} /home/b/title ${id}.md`))
  expect(JSON.stringify([...service.entities.values()])).not.toContain('title')

  await b.run("UPDATE inbox_captures SET title = 'newer', updated_at = 200 WHERE id = ?", '1')
  await a.run("UPDATE inbox_captures SET title = 'newest', updated_at = 300 WHERE id = ?", '1')
  await b.sync()
  await a.sync()
  await b.sync()
  expect(await b.context.db.query('SELECT note_path FROM inbox_captures WHERE id = 1')).toEqual([
    { note_path: '/home/b/1.md' },
  ])
  expect([a.captures()[0], b.captures()[0]]).toEqual(['1 newest /home/a/title 1.md', '1 newest /home/b/title 1.md'])
  await vi.waitFor(async () => {
    await a.sync()
    expect(a.queued()).toEqual([])
  })
})

test('however many captures wait, none is left for the next change', async () => {
  const a = createDevice('/a')
  for (let id = 0; id < 120; id++) await a.capture(String(id), 'x', 100)
  await vi.waitFor(() => expect(a.queued()).toHaveLength(120))
  await a.sync()
  expect([service.entities.size, a.queued()]).toEqual([120, []])
})

test('a capture deleted long before the next run is deleted on the other device too', async () => {
  const [a, b] = [createDevice('/a'), createDevice('/b')]
  await a.capture('1', 'one', 100)
  await a.sync()
  await b.sync()
  await a.run('DELETE FROM inbox_captures WHERE id = ?', '1')
  await vi.waitFor(() => expect(a.queued()).toEqual(['inbox_capture:1']))
  await a.run('UPDATE state_sync_queue SET queued_at = 5, attempts = 9')
  await a.sync()
  await b.sync()
  expect(b.captures()).toEqual([])
})

test("a new device takes the account's settings over, and later the newer ones win", async () => {
  const [a, b] = [createDevice('/a'), createDevice('/b')]
  a.changeSettings(10, { theme: 'dark', 'ai.apiKey': 'sealed:key' })
  await a.sync()
  b.changeSettings(20, { theme: 'default' })
  expect(await b.sync()).toEqual(['settings:user'])
  await a.sync()
  for (const device of [a, b]) expect(device.settings()).toMatchObject({ theme: 'dark', 'ai.apiKey': 'sealed:key' })

  b.changeSettings(Date.now() + 1000, { theme: 'light' })
  await b.sync()
  await a.sync()
  expect(a.settings()).toMatchObject({ theme: 'light' })
})

test('an entity that never opens holds up no other, and is asked for again', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const [a, b] = [createDevice('/a'), createDevice('/b')]
  service.put({ key: 'settings:user', ciphertextB64: 'AAAA', updatedAt: 1 })
  for (const id of ['1', '2', '3', '4']) await a.capture(id, id, 100)
  a.changeSettings(10, { theme: 'mine' })
  await a.sync()
  await b.sync()
  expect(b.captures()).toHaveLength(4)
  // What could not be read is not replaced either.
  expect(service.entities.get('settings:user')?.ciphertextB64).toBe('AAAA')
  warn.mockClear()
  await b.sync()
  expect(warn).toHaveBeenCalledTimes(1)
})

test('a failed push is tried again, and a change made meanwhile is sent with the next one', async () => {
  const a = createDevice('/a')
  await a.capture('1', 'old', 100)
  const { push } = service.client
  service.client.push = () => Promise.reject(new Error('offline'))
  await expect(a.sync()).rejects.toThrow('offline')
  expect(a.queued()).toEqual(['inbox_capture:1'])

  service.client.push = async (...sent) => {
    await a.run("UPDATE inbox_captures SET title = 'new', updated_at = 200 WHERE id = ?", '1')
    await vi.waitFor(async () => {
      const [row] = await a.context.db.query('SELECT attempts FROM state_sync_queue')
      expect(row).toEqual({ attempts: 0 })
    })
    return push(...sent)
  }
  await a.sync()
  service.client.push = push
  const b = createDevice('/b')
  await a.sync()
  await b.sync()
  expect(b.captures()).toEqual(['1 new /b/old.md'])
})

test('a service that promises more without end is left once its position stands still', async () => {
  const a = createDevice('/a')
  const page = { entities: [{ key: 'x', ciphertextB64: 'AAAA', updatedAt: 1, cursor: 1 }], cursor: 1, hasMore: true }
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const pull = vi.fn(async () => (pull.mock.calls.length > 10 ? Promise.reject(new Error('asked for ever')) : page))
  service.client.pull = pull
  await a.sync()
})
