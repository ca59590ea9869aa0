import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FoundationError } from '#shared/sync/binding/index.ts'
import { FoundationObservationError } from '#shared/sync/tree/index.ts'
import type { SyncPassResult } from '../passes/results.ts'
import { createFoundationSync } from './foundation-sync.ts'
import { foundationSyncStore } from './foundation-sync-store.ts'
import type { EngineSession } from './foundation-sync-types.ts'

const session = { userId: 'a', email: 'a@b.c', sessionToken: 't', vaultKey: new Uint8Array(32) } as EngineSession
const entry = { binding: { bindingId: 'binding' }, root: { canonicalPath: '/vault', identity: '1' }, state: 'ready' }

/** A connected folder. Its passes return the results in `passes`, and otherwise find nothing to do. */
function connected() {
  const status = { mode: 'active', setup: 'active', conflicts: 0, caughtUp: true, blockedReason: null as string | null }
  const passes: (Partial<SyncPassResult> | Error)[] = []
  const started: number[] = []
  const journal = {
    status: async () => ({ ...status }),
    setPaused: async (paused: boolean) => void (status.mode = paused ? 'paused' : 'active'),
    beginRun: async () => ({ bindingId: 'binding', generation: 1 }),
    retryRecoverableRejections: async () => {},
  }
  const lease = {
    journal,
    invalidateObservation: vi.fn<(paths?: string[]) => void>(),
    close: vi.fn<() => Promise<void>>(async () => {}),
    isClosed: () => false,
    async sync() {
      started.push(Date.now())
      const result = passes.shift() ?? {}
      if (result instanceof Error) throw result
      return { state: 'caught_up', applied: 0, ...result }
    },
  }
  const runtime = {
    adoptAuthenticatedSession: async () => {},
    findBinding: async () => ({ binding: entry, obstacle: null }),
    openBinding: async () => lease,
    listRemoteVaults: async () => [],
    retireBinding: vi.fn<(bindingId: string) => Promise<void>>(async () => {}),
    signOut: vi.fn<() => Promise<void>>(async () => {}),
    close: vi.fn<() => Promise<void>>(async () => {}),
  }
  const refresh = vi.fn<(vaultPath: string, paths?: string[]) => void>()
  const sync = createFoundationSync({
    openRuntime: async () => runtime as never,
    refresh,
    copyKept: () => {},
    caughtUp: () => {},
  })
  return {
    sync,
    status,
    passes,
    started,
    lease,
    runtime,
    refresh,
    bind: () => sync.bind(session, 'https://s', '/vault'),
  }
}

const shown = () => {
  const { state, error } = foundationSyncStore.getState()
  return error ? `${state}: ${error}` : state
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('changes of files are synced together, and at the latest a minute after the first', async () => {
  const { sync, bind, started } = connected()
  await bind()
  expect(shown()).toBe('synced')
  const start = Date.now()
  sync.wake({ paths: ['/vault/a.md'] })
  expect(shown()).toBe('pending')
  await vi.advanceTimersByTimeAsync(400)
  sync.wake({ paths: ['/vault/a.md'] })
  await vi.advanceTimersByTimeAsync(300)
  sync.wake({ invalidate: false })
  await vi.advanceTimersByTimeAsync(400)
  expect(started.slice(1)).toEqual([start + 1050])

  const next = Date.now()
  for (let time = 0; time < 70_000; time += 500) {
    sync.wake({ paths: ['/vault/a.md'] })
    await vi.advanceTimersByTimeAsync(500)
  }
  expect(started.slice(2)).toEqual([next + 60_000])
})

test('failed passes are repeated at growing distances, and not before the service allows it', async () => {
  const { bind, passes, started } = connected()
  passes.push(...Array.from({ length: 6 }, () => new FoundationError('Sync service', 'request_timeout')))
  await expect(bind()).rejects.toThrow('request_timeout')
  expect(shown()).toBe('error: request_timeout')
  await vi.advanceTimersByTimeAsync(200_000)
  expect(started.slice(1, 7).map((time, index) => (time - started[index]!) / 1000)).toEqual([4, 8, 16, 32, 60, 60])
  expect(shown()).toBe('synced')
})

test.each([
  { result: { blockedReason: 'quota_exceeded' }, shows: 'error: quota_exceeded', next: 60_000 },
  { result: { blockedReason: 'subscription_required' }, shows: 'error: subscription_required', next: 300_000 },
  { result: { observation: { settling: 1 } as never }, shows: 'pending', next: 2000 },
  { result: new FoundationObservationError('listing-changed'), shows: 'pending', next: 2000 },
  { result: { state: 'pending' as const }, shows: 'pending', next: 1000 },
  {
    result: { state: 'waiting' as const, waitingFile: { code: 'file-waits', path: '/Photo.jpg' } },
    shows: 'error: file-waits',
    next: 15_000,
  },
  {
    result: Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' }),
    shows: 'error: local_storage_full',
    next: 4000,
  },
  {
    result: Object.assign(new FoundationError('Sync service', 'busy'), { retryAfterMs: 120_000 }),
    shows: 'error: busy',
    next: 120_000,
  },
  {
    result: Object.assign(new FoundationError('Sync service', 'busy'), { status: 429, retryAfterMs: 20_000 }),
    shows: 'pending',
    next: 20_000,
  },
  { result: new FoundationError('Sync service', 'auth'), shows: 'error: auth', next: null },
])('after a pass that ends with $shows the next one waits $next ms', async ({ result, shows, next }) => {
  const { sync, bind, passes, started } = connected()
  passes.push(result)
  await bind().catch(() => {})
  expect(shown()).toBe(shows)
  // The user goes on writing, which must not start the pass earlier.
  const writing = setInterval(() => sync.wake({ invalidate: false }), 500)
  await vi.advanceTimersByTimeAsync(next === null ? 1_000_000 : next - 1)
  expect(started).toHaveLength(1)
  clearInterval(writing)
  if (next === null) await sync.syncNow()
  else await vi.advanceTimersByTimeAsync(700)
  expect(started).toHaveLength(2)
  expect(shown()).toBe('synced')
})

test('what is too much for one pass goes on at once', async () => {
  const { bind, passes, started } = connected()
  passes.push(
    { state: 'pending', isFull: true },
    { state: 'pending', isFull: true, observation: { settling: 1 } as never },
  )
  await bind()
  expect(shown()).toBe('syncing')
  await vi.advanceTimersByTimeAsync(10)
  expect([started.length, shown()]).toEqual([3, 'synced'])
})

test('after a new epoch the folder can be freed', async () => {
  const { sync, bind, lease, runtime } = connected()
  await bind()
  lease.journal.setPaused = async () => {
    throw new FoundationError('Sync journal', 'rejoin-required')
  }
  await sync.disconnect()
  expect(runtime.retireBinding).toHaveBeenCalledWith('binding')
  expect([shown(), foundationSyncStore.getState().binding]).toEqual(['ready', null])
})

test.each([
  ['the folder cannot be looked at', 'findBinding'],
  ['its journal cannot be opened', 'openBinding'],
] as const)('when %s, Retry opens the folder again', async (_case, step) => {
  const { sync, bind, runtime } = connected()
  const works = runtime[step]
  Object.assign(runtime, { [step]: () => Promise.reject(new Error('local_storage_full')) })
  await expect(bind()).rejects.toThrow()
  expect(shown()).toBe('error: local_storage_full')
  Object.assign(runtime, { [step]: works })
  await sync.retry()
  expect(shown()).toBe('synced')
})

test('a folder that was gone for a while is synced again when the user comes back', async () => {
  const { sync, bind, lease, runtime, started } = connected()
  await bind()
  lease.isClosed = () => true
  const { findBinding } = runtime
  runtime.findBinding = () => Promise.reject(new FoundationError('Sync binding', 'root-unavailable'))
  sync.resume()
  await vi.advanceTimersByTimeAsync(0)
  expect([shown(), started.length]).toEqual(['error: root-unavailable', 1])
  runtime.findBinding = findBinding
  lease.isClosed = () => false
  sync.resume()
  await vi.advanceTimersByTimeAsync(0)
  expect([shown(), started.length]).toEqual(['synced', 2])
})

test('who signs out without a folder leaves no account behind', async () => {
  const { sync, runtime } = connected()
  await sync.bind(null, 'https://s', null)
  expect(runtime.signOut).not.toHaveBeenCalled()
  await sync.bind(session, 'https://s', null)
  await sync.bind(null, 'https://s', null)
  expect([runtime.signOut.mock.calls.length, runtime.close.mock.calls.length]).toEqual([1, 1])
})

test('a choice that came too late is asked for again, with the versions of now', async () => {
  const { sync, bind, lease } = connected()
  await bind()
  const later = { caseId: 'case', token: 'new' }
  const reconcile = { resolve: async () => ({ outcome: 'review_required' }), preview: async () => later }
  Object.assign(lease, { reconcile })
  const choice = { kind: 'version', versionId: 'a' } as const
  await sync.resolve({ ...later, token: 'old' } as never, choice)
  // The reason is still shown with the conflict after further passes.
  await sync.syncNow()
  expect(foundationSyncStore.getState()).toMatchObject({ reviewFailure: 'review-changed', reviews: [later] })
})

test('an open Conflict Center lists what later passes find, and closes what they settle', async () => {
  const { sync, bind, lease } = connected()
  await bind()
  let cases: { id: string }[] = []
  const preview = async (_run: unknown, caseId: string) => ({ caseId })
  Object.assign(lease, { reconcile: { list: async () => cases, preview } })
  await sync.review()
  cases = [{ id: 'tea' }, { id: 'plan' }]
  await sync.syncNow()
  expect(foundationSyncStore.getState().reviewCases).toEqual(cases)
  await sync.reviewCase('plan')
  await sync.syncNow()
  expect(foundationSyncStore.getState().reviews).toEqual([{ caseId: 'plan' }])
  cases = [{ id: 'tea' }]
  await sync.syncNow()
  expect(foundationSyncStore.getState()).toMatchObject({ reviewCases: cases, reviews: [] })
})

test.each([
  ['goes on when no more files differ', 0, 'synced'],
  ['asks again when more files differ', 1, 'error: preview-changed'],
])('connecting while files change %s', async (_, collision, state) => {
  const { sync, bind, runtime } = connected()
  runtime.findBinding = async () => ({ binding: null as never, obstacle: null })
  await bind()
  let files = 1
  const handle = {
    preview: async () => ({
      digest: String(files),
      target: { kind: 'new' },
      local: { files },
      remote: {},
      counts: { collision: files === 1 ? 0 : collision, remote_deleted: 0 },
      issues: [],
      approvable: true,
    }),
    async prepare(digest: string) {
      if (digest !== String(files)) throw new FoundationError('Sync preview', 'preview-changed')
      return entry
    },
    close: async () => {},
  }
  const steps = { resumeSetupPreparation: 0, preparedTarget: 'existing', activatePrepared: 0 }
  for (const [name, answer] of Object.entries(steps)) Object.assign(runtime, { [name]: async () => answer })
  Object.assign(runtime, { openConnectionPreview: async () => handle })
  await sync.preview({ kind: 'new', request: { operationId: 'a', name: 'Notes' } })
  files = 2
  const connecting = sync.connect().catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(1000)
  await connecting
  expect(shown()).toBe(state)
  if (state === 'synced') return
  expect(foundationSyncStore.getState()).toMatchObject({ preview: { local: { files: 2 } } })
  await sync.connect()
  expect(shown()).toBe('synced')
})

test('the list of cloud vaults takes no failure away that nobody has read', async () => {
  const { sync, bind, runtime } = connected()
  runtime.findBinding = async () => ({ binding: null as never, obstacle: null })
  await bind()
  Object.assign(runtime, { openConnectionPreview: () => Promise.reject(new FoundationObservationError('entry-limit')) })
  const preview = sync.preview({ kind: 'new', request: { operationId: 'a', name: 'Notes' } })
  const listed = sync.refreshVaults()
  await expect(preview).rejects.toThrow('entry-limit')
  await listed
  expect(foundationSyncStore.getState()).toMatchObject({ state: 'error', error: 'entry-limit', catalogueLoaded: true })
  await sync.refreshVaults()
  expect(foundationSyncStore.getState()).toMatchObject({ state: 'ready', error: null })
})

test('what was begun for one account shows nothing to the next', async () => {
  const { sync, bind, lease, runtime } = connected()
  await bind()
  let finish = (_: unknown) => {}
  lease.sync = () => new Promise((resolve) => (finish = resolve as never))
  const running = sync.syncNow()
  await vi.advanceTimersByTimeAsync(0)
  const signedOut = sync.bind(null, 'https://s', '/vault')
  finish({ state: 'caught_up', applied: 3 })
  await Promise.all([running, signedOut])
  expect([shown(), runtime.signOut.mock.calls.length, runtime.close.mock.calls.length]).toEqual(['signed_out', 1, 1])
})
