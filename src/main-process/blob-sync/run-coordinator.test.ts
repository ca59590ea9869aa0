import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSyncBindingLease, type SyncRunResult, type SyncRunSnapshot } from '#shared/sync/service/index.ts'
import { classifyRunOutcome } from './classify-run-outcome.ts'
import { syncErrorMessage } from './control/error-messages.ts'
import { createSyncRunCoordinator, type RunExecutionContext } from './run-coordinator.ts'

const done = (more: object = {}) =>
  ({
    ok: true,
    pull: { failed: [] },
    push: { failed: [] },
    conflictsResolved: [],
    autoMerged: [],
    deletionDecisions: { pendingCount: 0 },
    ...more,
  }) as unknown as SyncRunResult
const binding = { localPath: '/v', remoteVaultId: 'r' }

let states: SyncRunSnapshot[]
let finish: (result: SyncRunResult) => void
let context: RunExecutionContext | undefined
const execute = (given: RunExecutionContext) => {
  context = given
  return new Promise<SyncRunResult>((resolve, reject) => {
    finish = resolve
    given.signal.addEventListener('abort', () => reject(given.signal.reason as Error))
  })
}
const request = { ...binding, trigger: 'manual', execute } as const

beforeEach(() => {
  vi.useFakeTimers()
  states = []
  context = undefined
})
afterEach(() => vi.useRealTimers())

const create = (bindingCoordinator = createSyncBindingLease()) =>
  createSyncRunCoordinator({
    onChanged: (run) => states.push(run),
    errorForException: syncErrorMessage,
    bindingCoordinator,
  })

test('a second start joins the run, another vault has to wait, and a long run is told once', async () => {
  const coordinator = create()
  const started = coordinator.start(request)
  expect(coordinator.start({ ...request, trigger: 'startup' })).toEqual({ ...started, disposition: 'joined' })
  expect(coordinator.start({ ...request, remoteVaultId: 'other' })).toMatchObject({ ok: false, code: 'endpoint_busy' })
  await vi.advanceTimersByTimeAsync(700_000)
  const { runId } = coordinator.status()!
  const ended = coordinator.waitForTerminal(runId)
  finish(done())
  expect(await ended).toMatchObject({ state: 'succeeded', longRunning: true })
  context!.phaseChanged('late')
  expect(states.map(({ state, longRunning }) => [state, longRunning])).toEqual([
    ['running', false],
    ['running', true],
    ['succeeded', true],
  ])
  expect([coordinator.cancel(runId), coordinator.cancel('none')]).toMatchObject([
    { disposition: 'already_terminal' },
    { code: 'run_not_found' },
  ])
})

test('a run canceled while another change of the folder is under way never begins', async () => {
  const lease = createSyncBindingLease()
  const coordinator = create(lease)
  let release = () => {}
  const held = lease.runExclusive(
    { localVaultPath: '/v', remoteVaultId: 'r' },
    () => new Promise<void>((resolve) => (release = resolve)),
  )
  coordinator.start(request)
  const { runId } = coordinator.status()!
  expect(coordinator.cancel(runId)).toMatchObject({ disposition: 'cancel_requested' })
  expect(coordinator.cancel(runId)).toMatchObject({ disposition: 'already_requested' })
  await vi.advanceTimersByTimeAsync(0)
  release()
  await held
  expect(await coordinator.waitForTerminal(runId)).toMatchObject({
    state: 'canceled',
    result: { error: { code: 'canceled', message: 'Sync canceled.' } },
  })
  expect(context).toBeUndefined()
})

test('nothing starts while a deletion is under way', () => {
  const coordinator = create()
  expect(coordinator.acquireExclusiveLease({ leaseId: 'a', kind: 'account_delete' })).toBe(true)
  expect(coordinator.acquireExclusiveLease({ leaseId: 'b', kind: 'account_delete' })).toBe(false)
  expect(coordinator.start(request)).toMatchObject({ code: 'endpoint_busy', message: /cleanup finishes/ })
  expect([coordinator.releaseExclusiveLease('b'), coordinator.releaseExclusiveLease('a')]).toEqual([false, true])
  expect(coordinator.start(request)).toMatchObject({ ok: true })
})

test.each<[SyncRunSnapshot['state'], SyncRunResult | undefined, [string, string, string | null]]>([
  ['succeeded', done(), ['run', 'success', null]],
  ['succeeded', done({ push: { failed: [1] } }), ['run', 'warning', null]],
  [
    'succeeded',
    done({ deletionDecisions: { pendingCount: 2 }, conflictsResolved: [1] }),
    ['deletion_review', 'warning', null],
  ],
  ['failed', { ok: false, error: { code: 'network', message: '' } }, ['offline', 'warning', 'network']],
  ['failed', { ok: false, error: { code: 'odd', message: '' } }, ['run', 'error', 'unknown']],
  ['failed', undefined, ['run', 'error', 'unknown']],
])('outcome of a run: %s %j', (state, result, [kind, outcome, errorCode]) => {
  expect(classifyRunOutcome({ state, result })).toEqual({ kind, outcome, errorCode })
})
