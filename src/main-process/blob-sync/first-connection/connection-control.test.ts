import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createSyncBindingLease, type SyncRunSnapshot } from '#shared/sync/service/index.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase } from '../../database/index.ts'
import type { CallbackDb } from '../../database/types.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { syncErrorMessage } from '../control/error-messages.ts'
import { runRecoverable } from '../run/fixtures/run-recoverable.ts'
import { createSyncRunCoordinator } from '../run-coordinator.ts'
import { createConnectionControl, type ConnectionControl } from './connection-control.ts'
import { createFirstCloud } from './fixtures/first-cloud.ts'
import { runFirstSync } from './run-first-sync.ts'
import { PENDING_CONNECTION_SETUP_KEY } from './setup-record.ts'
import { createConnectionSetupStore, type ConnectionSetupStore } from './setup-store.ts'

const vaultKey = new Uint8Array(32).fill(7)
const credentials = { vaultKey, sessionToken: 'token', workerUrl: 'https://sync.test' }

let cloud: ReturnType<typeof createFirstCloud>
let localPath: string
let dataDir: string
let db: CallbackDb
let stored: Map<string, string>
let bound: string[]
let hasKeyring: boolean
let mayBind: boolean
let setups: ConnectionSetupStore
let control: ConnectionControl
let coordinator: ReturnType<typeof createSyncRunCoordinator>

const preferences = {
  getPreference: (key: string) => stored.get(key) ?? null,
  setPreference: async (key: string, value: string) => void stored.set(key, value),
}
const keystore = {
  unlock: async () => hasKeyring,
  seal: (text: string) => Buffer.from(`key ${text}`).reverse(),
  unseal: (sealed: Uint8Array) => Buffer.from(sealed).reverse().toString().replace('key ', ''),
}

/** Creates everything again, as a start of the program does. */
function start(): void {
  coordinator = createSyncRunCoordinator({
    errorForException: syncErrorMessage,
    bindingCoordinator: createSyncBindingLease(),
  })
  setups = createConnectionSetupStore(preferences, keystore)
  control = createConnectionControl({
    preferences,
    keystore,
    setups,
    coordinator,
    gate: {
      verifyRecoveryEvidence: async () => true,
      hasUnverifiedSyncEvidence: async () => (await setups.inspectEvidence()).state === 'unverified',
      hasOrphanRecoveryJournal: async () => false,
      collectKnownBindings: async () => new Map(),
    },
    markers: {
      hasUnverifiedMarkerEvidence: () => false,
      interruptedMarker: () => null,
      clearPrerequisite: async () => {},
    },
    listJournals: async () => [],
    journalFor: () => ({ recover: async () => 'none', finalizeCompletedRun: async () => {} }),
    recordActivity: () => {},
    async startRun({ connection }) {
      const setup = await setups.require(connection.setupId)
      return coordinator.start({
        ...setup,
        trigger: 'manual',
        connection,
        beforeExecute: async ({ runId }) => void (await setups.bindRun(setup.id, runId)),
        async execute({ runId, signal }) {
          const { localPath: path, remoteVaultId } = setup
          const transport = cloud.connect()
          const result = await runFirstSync({
            setups,
            setupId: setup.id,
            input: {
              fs: createRootFileAccess(path),
              db,
              localPath: path,
              vaultKey,
              transport,
              signal,
              endpoint: { localPath: path, remoteVaultId },
              runId,
            },
            runEngine: (options) =>
              runRecoverable(
                {
                  ...credentials,
                  vaultDir: path,
                  vaultId: remoteVaultId,
                  transport,
                  db,
                  fs: createRootFileAccess(path),
                  settings: { portableSettingsSnapshot: () => ({}), sealSecret: (secret) => secret },
                  spoolDir: join(dataDir, 'spool'),
                  runId,
                  ...options,
                },
                join(dataDir, 'sync-recovery'),
              ),
          })
          // Windows get it without the downloads that only the main process can read.
          return JSON.parse(JSON.stringify({ ok: true, ...result }))
        },
      })
    },
    async bindVaultSafely(path) {
      if (!mayBind) return { ok: false, error: 'path_conflict' }
      bound.push(path)
      return { ok: true }
    },
    removeRecoveryArtifact: async () => ({ ok: true }),
    buildInspectionInput: async (endpoint) => ({
      ...endpoint,
      fs: createRootFileAccess(endpoint.localPath),
      db,
      vaultKey,
      transport: cloud.connect(),
      connections: new Map(),
    }),
  })
}

const write = (name: string, text: string) => writeFileSync(join(localPath, name), text)

beforeEach(() => {
  cloud = createFirstCloud(vaultKey)
  localPath = tempFolder()
  dataDir = tempFolder()
  db = createCallbackDb(getTransactionScope(openIndexDatabase(join(dataDir, 'index.db')).getDb()))
  stored = new Map()
  bound = []
  hasKeyring = true
  mayBind = true
  write('a.md', 'a')
  start()
})

async function preview() {
  const request = {
    ...credentials,
    localPath,
    remoteVaultId: 'cloud',
    remoteVaultName: 'Notes',
    mode: 'current_folder',
  } as const
  const previewed = await control.preview(request)
  if (!previewed.ok) throw new Error(previewed.error)
  return previewed.review.setup.id
}
const ended = ({ runId }: SyncRunSnapshot) => coordinator.waitForTerminal(runId)

async function connect(setupId: string) {
  const confirmed = await control.confirm({ ...credentials, setupId })
  if (!confirmed.ok) throw new Error(confirmed.error)
  await ended(confirmed.run)
  // The settings may be opened while the window is waiting for an answer.
  const [answer, next] = await Promise.all([1, 2].map(() => control.readConnectionStatus(setupId)))
  expect(next).toEqual(answer)
  return answer as { ok: true; status: { state: string; message: string } }
}

test('a folder is bound once its first run has proven itself, and the user is told until they have seen it', async () => {
  const setupId = await preview()
  const secrets: string[] = []
  cloud.intercept = () => void secrets.push(stored.get(PENDING_CONNECTION_SETUP_KEY) ?? '')
  const { status } = await connect(setupId)
  expect(status).toMatchObject({ state: 'activated', counts: { uploaded: 1, downloaded: 0 } })
  expect([bound, cloud.live().length, stored.get(PENDING_CONNECTION_SETUP_KEY)]).toEqual([[localPath], 1, ''])

  const token = cloud.batches[0]!.request['handleToken'] as string
  expect(secrets.some((text) => text.includes('handleToken'))).toBe(true)
  expect(secrets.join()).not.toContain(token)

  await expect(preview()).rejects.toThrow('A completed first sync is waiting for acknowledgement.')
  expect(await control.acknowledge('another')).toMatchObject({ ok: false })
  expect(await control.acknowledge(setupId)).toEqual({ ok: true })
  expect(await control.readConnectionStatus()).toEqual({ ok: true, status: null })
})

test.each([
  { here: [], there: ['b.md', 'c.md'], counts: { uploaded: 1, downloaded: 2, conflictsPreserved: 0 } },
  { here: ['b.md'], there: ['a.md', 'c.md'], counts: { uploaded: 2, downloaded: 2, conflictsPreserved: 1 } },
])('notes on both sides end on both: $here here and $there there', async ({ here, there, counts }) => {
  for (const name of here) write(name, `here ${name}`)
  for (const name of there) cloud.put(`/${name}`, `there ${name}`)
  const { status } = await connect(await preview())
  expect(status).toMatchObject({ state: 'activated', counts })
  const texts = readdirSync(localPath).map((name) => readFileSync(join(localPath, name), 'utf8'))
  const expected = ['a', ...here.map((name) => `here ${name}`), ...there.map((name) => `there ${name}`)]
  expect(texts.sort()).toEqual(expected.sort())
  expect(cloud.live()).toHaveLength(expected.length)
  expect(cloud.isLeased()).toBe(false)
})

test('what the user types during a first download is no reason to ask again', async () => {
  rmSync(join(localPath, 'a.md'))
  cloud.put('/b.md', 'b')
  cloud.intercept = (request) => {
    // The fence is renewed once more before both sides are compared.
    if (request.startsWith('PUT') && readdirSync(localPath).includes('b.md')) write('b.md', 'typed')
  }
  const { status } = await connect(await preview())
  expect(status).toMatchObject({ state: 'activated', counts: { downloaded: 1 } })
  expect(readFileSync(join(localPath, 'b.md'), 'utf8')).toBe('typed')
})

test('a clock that was ahead at the preview holds nothing up', async () => {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000)
  const setupId = await preview()
  clock.mockRestore()
  expect((await connect(setupId)).status).toMatchObject({ state: 'activated' })
})

test('what changed since the preview is shown before anything moves, and offline nothing counts as changed', async () => {
  const setupId = await preview()
  cloud.intercept = () => {
    throw new Error('offline')
  }
  expect(await control.confirm({ ...credentials, setupId })).toEqual({
    ok: false,
    error: expect.stringContaining('Could not reach the sync server.'),
  })
  cloud.intercept = () => {}
  cloud.put('/b.md', 'b')
  const confirmed = await control.confirm({ ...credentials, setupId })
  expect(confirmed).toMatchObject({
    ok: false,
    code: 'review_required',
    reasons: ['manifest_cursor', 'manifest_snapshot_digest', 'remote_digest', 'topology', 'counts', 'bytes'],
    review: { plan: { risk: 'merge_safe' } },
  })
  expect(await control.confirm({ ...credentials, setupId })).toMatchObject({ code: 'stale_review' })
  expect([cloud.live().length, stored.size]).toEqual([1, 0])
})

test.each([[[]], [['b.md']]])('who lacks storage is told so, and goes on without sync: %j there', async (there) => {
  for (const name of there) cloud.put(`/${name}`, name)
  const setupId = await preview()
  const full = JSON.stringify({ error: { code: 'storage_quota_exceeded' } })
  cloud.intercept = (request) =>
    request.startsWith('POST') && request.endsWith('batches') ? new Response(full, { status: 413 }) : undefined
  expect((await connect(setupId)).status).toMatchObject({ message: expect.stringContaining('out of cloud storage') })
  expect(await control.cancelConnectionSetup(setupId)).toEqual({ ok: true, disposition: 'cleared' })
})

/** Restarts the program in the middle of a first upload. */
async function cutOffUpload(): Promise<string> {
  const setupId = await preview()
  let stop = () => {}
  const cutOff = new Promise<void>((resolve) => (stop = resolve))
  cloud.intercept = (request) => {
    if (!request.startsWith('PUT')) return
    stop()
    return new Promise<Response>(() => {})
  }
  await control.confirm({ ...credentials, setupId })
  await cutOff
  cloud.intercept = () => {}
  start()
  return setupId
}

test('an upload that was cut off can be discarded once the service has dropped it', async () => {
  const setupId = await cutOffUpload()
  await control.readConnectionStatus()
  expect(await control.cancelConnectionSetup(setupId)).toMatchObject({
    ok: false,
    error: expect.stringContaining('Resume'),
  })
  const later = Date.now() + 2 * 3_600_000
  const clock = vi.spyOn(Date, 'now').mockReturnValue(later)
  expect(await control.cancelConnectionSetup(setupId)).toEqual({ ok: true, disposition: 'cleared' })
  clock.mockRestore()
})

test('a first run that a restart cut off is resumed with the same upload, without its secrets reaching a window', async () => {
  write('b.md', 'b')
  const setupId = await cutOffUpload()
  const { status } = (await control.readConnectionStatus()) as { ok: true; status: object }
  expect(status).toMatchObject({ state: 'recovery_required', message: expect.stringContaining('The app restarted') })
  expect(JSON.stringify(status)).not.toMatch(/handleToken|firstConnectExecution/)
  expect(await control.recover({ ...credentials, setupId, action: 'resume' })).toMatchObject({ ok: true })
  await coordinator.waitForTerminal(coordinator.status()!.runId)
  expect(await control.readConnectionStatus(setupId)).toMatchObject({ status: { state: 'activated' } })
  expect([cloud.batches.length, cloud.live().length]).toEqual([1, 2])
})

test.each([
  { meanwhile: 'nothing', change: () => {}, states: ['activated'] },
  {
    meanwhile: 'another note',
    change: () => cloud.put('/d.md', 'd'),
    states: ['recovery_required', 'review_required'],
  },
])('a merge that stops after its upload goes on when $meanwhile came', async ({ change, states }) => {
  cloud.put('/b.md', 'b')
  const setupId = await preview()
  cloud.intercept = (request) => {
    if (cloud.batches[0]?.state === 'committed' && request.endsWith('/manifest')) throw new Error('offline')
  }
  expect((await connect(setupId)).status).toMatchObject({ state: 'recovery_required' })
  cloud.intercept = () => {}
  change()
  for (const state of states) {
    await control.recover({ ...credentials, setupId, action: 'resume' })
    await coordinator.waitForTerminal(coordinator.status()!.runId)
    expect(await control.readConnectionStatus()).toMatchObject({ status: { state } })
  }
  expect(cloud.batches).toHaveLength(1)
})

test('a file that changes during the upload asks for a fresh review', async () => {
  const setupId = await preview()
  cloud.intercept = (request) => {
    if (request.startsWith('PUT')) write('a.md', 'edited')
  }
  const { status } = await connect(setupId)
  expect(status).toMatchObject({ state: 'recovery_required', message: 'The local snapshot changed after review.' })
  cloud.intercept = () => {}

  await control.recover({ ...credentials, setupId, action: 'resume' })
  await coordinator.waitForTerminal(coordinator.status()!.runId)
  expect(await control.readConnectionStatus()).toMatchObject({ status: { state: 'review_required' } })
  const refreshed = await control.recover({ ...credentials, setupId, action: 'review' })
  const review = (refreshed as { review: { setup: { id: string } } }).review
  expect((await connect(review.setup.id)).status).toMatchObject({ state: 'activated' })
})

test('a folder that could not be bound says so each time, and is bound when the user resumes', async () => {
  mayBind = false
  const setupId = await preview()
  const refused = { ok: true, status: { state: 'recovery_required', message: 'path_conflict' } }
  expect(await connect(setupId)).toMatchObject(refused)
  expect(await control.readConnectionStatus(setupId)).toMatchObject(refused)
  mayBind = true
  await control.recover({ ...credentials, setupId, action: 'resume' })
  await coordinator.waitForTerminal(coordinator.status()!.runId)
  expect(await control.readConnectionStatus()).toMatchObject({ status: { state: 'activated' } })
})

test('nothing is staged without a keyring, and what can’t be trusted is left alone', async () => {
  hasKeyring = false
  await expect(preview()).rejects.toThrow('secure storage')
  stored.set(PENDING_CONNECTION_SETUP_KEY, '{"id":"x"}')
  expect(await control.readConnectionStatus()).toMatchObject({ ok: false })
  expect(await control.cancelConnectionSetup('x')).toMatchObject({ ok: false, code: 'recovery_required' })
  expect(stored.get(PENDING_CONNECTION_SETUP_KEY)).toBe('{"id":"x"}')
})
