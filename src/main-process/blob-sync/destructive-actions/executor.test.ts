import { beforeEach, expect, test, vi } from 'vitest'
import { createSyncBindingLease, TransportError, type DeletionOutcome } from '#shared/sync/service/index.ts'
import { syncErrorMessage } from '../control/error-messages.ts'
import { createSyncRunCoordinator } from '../run-coordinator.ts'
import { createDestructiveActionExecutor, type DestructiveSession } from './executor.ts'
import { DESTRUCTIVE_ACTION_JOURNAL_KEY } from './journal.ts'

const ana: DestructiveSession = { userId: 'ana', sessionToken: 't', workerUrl: 'https://sync.example' }
const deleteAna = { kind: 'account_delete', expectedUserId: 'ana' } as const

/** The stored data, which outlives the process, and the service. */
let preferences: Map<string, string>
let session: DestructiveSession | null
let log: string[]
let remoteVaults: { id: string }[]
let answers: { delete: (DeletionOutcome | Error)[]; status: (DeletionOutcome | Error)[] }
let coordinator: ReturnType<typeof createSyncRunCoordinator>

const next = async (kind: 'delete' | 'status', operationId: string) => {
  log.push(`${kind} ${operationId}`)
  const answer = answers[kind].shift() ?? new TransportError('offline', 'network')
  if (answer instanceof Error) throw answer
  return answer
}

/** Creates everything again, as a start of the program does. */
function start() {
  coordinator = createSyncRunCoordinator({
    errorForException: syncErrorMessage,
    bindingCoordinator: createSyncBindingLease(),
  })
  let operations = 0
  return createDestructiveActionExecutor({
    coordinator,
    getPreference: (key) => preferences.get(key) ?? null,
    setPreference: async (key, value) => void preferences.set(key, value),
    loadSession: async () => session,
    listBindings: async () => [{ localPath: '/v', remoteVaultId: 'r' }],
    disconnectBinding: async () => ({ ok: false, code: 'binding_not_found', message: '' }),
    cleanupLocalState: async ({ affectedRemoteVaultIds }) => void log.push(`clean ${affectedRemoteVaultIds}`),
    listRemoteVaults: async () => remoteVaults,
    async deleteRemoteVault(_session, remoteVaultId) {
      const isKnown = remoteVaults.some(({ id }) => id === remoteVaultId)
      throw new TransportError(isKnown ? 'offline' : 'gone', isKnown ? 'network' : 'not_found')
    },
    deleteAccount: (_session, operationId) => next('delete', operationId),
    getAccountDeletionStatus: (_workerUrl, operationId) => next('status', operationId),
    clearSession: async () => {
      session = null
      log.push('signed out')
    },
    isRemoteVaultMissing: (error) => (error as TransportError).code === 'not_found',
    isAccountMissing: (error) => (error as TransportError).code === 'not_found',
    createOperationId: () => `op${++operations}`,
    cancelTimeoutMs: 5,
  })
}

beforeEach(() => {
  preferences = new Map()
  session = ana
  log = []
  remoteVaults = []
  answers = { delete: [], status: [] }
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

test('an account is deleted, and only then is its user signed out', async () => {
  answers.delete = ['completed']
  expect(await start().execute(deleteAna)).toMatchObject({ ok: true, disposition: 'completed', sessionCleared: true })
  expect(log).toEqual(['clean r', 'delete op1', 'signed out'])
  expect([preferences.get(DESTRUCTIVE_ACTION_JOURNAL_KEY), coordinator.exclusiveLeaseStatus()]).toEqual(['', null])
})

test('a lost response: sync stays blocked over a restart, and the retry names the same operation', async () => {
  expect(await start().execute(deleteAna)).toMatchObject({
    code: 'account_delete_failed',
    stage: 'remote_call_failed',
    localCleanupCompleted: true,
  })
  const restarted = start()
  expect(coordinator.exclusiveLeaseStatus()).not.toBeNull()
  expect(await restarted.execute({ ...deleteAna, expectedUserId: 'bob' })).toMatchObject({ code: 'recovery_required' })
  answers = { status: ['unknown'], delete: [new TransportError('gone', 'not_found')] }
  expect(await restarted.execute(deleteAna)).toMatchObject({ ok: true, disposition: 'resumed' })
  expect(log).toEqual(['clean r', 'delete op1', 'status op1', 'delete op1', 'signed out'])
})

test('an account that is missing at the first request was not deleted by it', async () => {
  answers.delete = [new TransportError('gone', 'not_found')]
  expect(await start().execute(deleteAna)).toMatchObject({ code: 'account_delete_failed', retryable: true })
  expect(session).toBe(ana)
})

test('the next look at the status ends a deletion that the service has finished meanwhile', async () => {
  answers.delete = ['in_progress']
  const executor = start()
  expect(await executor.execute(deleteAna)).toMatchObject({ stage: 'remote_call_started' })
  answers.status = ['in_progress', 'completed']
  expect(await executor.reconcile()).toMatchObject({ phase: 'remote_call_started', blocksSync: true })
  expect(await executor.reconcile()).toMatchObject({ phase: 'remote_delete_complete', sessionCleared: true })
  expect(await executor.reconcile()).toBeNull()
})

test('whoever has signed in since stays signed in', async () => {
  answers.delete = ['in_progress']
  await start().execute(deleteAna)
  session = { ...ana, userId: 'bob' }
  const executor = start()
  answers.status = ['in_progress', 'completed']
  expect(await executor.reconcile()).toMatchObject({ phase: 'remote_reauthentication_required', blocksSync: false })
  expect(coordinator.exclusiveLeaseStatus()).toBeNull()
  expect(await executor.reconcile()).toMatchObject({ phase: 'remote_delete_complete', sessionCleared: false })
  expect(session?.userId).toBe('bob')
})

test('a run that does not stop in time keeps the service from being asked', async () => {
  const executor = start()
  coordinator.start({ localPath: '/v', remoteVaultId: 'r', trigger: 'manual', execute: () => new Promise(() => {}) })
  expect(await executor.execute(deleteAna)).toMatchObject({ code: 'cancel_timeout', stage: 'prepared' })
  expect(log).toEqual([])
})

test('a cloud vault that is gone already counts as deleted', async () => {
  const request = { ...deleteAna, kind: 'remote_vault_delete', remoteVaultId: 'r' } as const
  expect(await start().execute(request)).toMatchObject({ ok: true, sessionCleared: false })
})

test('the deletion of a cloud vault whose response was lost ends once the vault is no longer listed', async () => {
  const request = { ...deleteAna, kind: 'remote_vault_delete', remoteVaultId: 'r' } as const
  remoteVaults = [{ id: 'r' }]
  expect(await start().execute(request)).toMatchObject({ code: 'remote_delete_failed' })
  const executor = start()
  expect(await executor.reconcile()).toMatchObject({ phase: 'remote_call_failed', blocksSync: true })
  remoteVaults = []
  expect(await executor.reconcile()).toBeNull()
  expect(coordinator.exclusiveLeaseStatus()).toBeNull()
})

test('a damaged journal is kept and stops everything', async () => {
  preferences.set(DESTRUCTIVE_ACTION_JOURNAL_KEY, '{"version":3}')
  const executor = start()
  expect(await executor.execute(deleteAna)).toMatchObject({ code: 'recovery_required', retryable: false })
  expect(await executor.reconcile()).toMatchObject({ phase: 'recovery_required', blocksSync: true })
  expect([log, preferences.get(DESTRUCTIVE_ACTION_JOURNAL_KEY)]).toEqual([[], '{"version":3}'])
})
