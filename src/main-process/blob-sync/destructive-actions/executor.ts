import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  destructiveFailure,
  isActiveRunState,
  phaseReached,
  type BindingEndpoint,
  type DeletionOutcome,
  type DestructiveActionKind,
  type DestructiveActionResult,
  type DestructiveActionStatus,
  type DestructiveFailure,
  type DestructiveFailureCode,
  type SyncSessionRecord,
} from '#shared/sync/service/index.ts'
import { textFingerprint } from '../binding-identity.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import {
  blocksSync,
  openDestructiveActionJournal,
  type DestructiveActionJournal,
  type JournalPreferences,
} from './journal.ts'

const DESTRUCTIVE_CANCEL_TIMEOUT_MS = 15_000

export type DestructiveSession = Pick<SyncSessionRecord, 'userId' | 'sessionToken' | 'workerUrl'>

export type DestructiveActionRequest =
  | { kind: 'account_delete'; expectedUserId: string }
  | { kind: 'remote_vault_delete'; expectedUserId: string; remoteVaultId: string }

export interface DestructiveActionAdapter extends JournalPreferences {
  coordinator: Pick<
    SyncRunCoordinator,
    'status' | 'cancel' | 'waitForTerminal' | 'acquireExclusiveLease' | 'releaseExclusiveLease'
  >
  loadSession(): Promise<DestructiveSession | null>
  listBindings(): Promise<BindingEndpoint[]>
  disconnectBinding(binding: BindingEndpoint): Promise<{ ok: true } | { ok: false; code: string; message: string }>
  cleanupLocalState(request: {
    kind: DestructiveActionKind
    affectedRemoteVaultIds: string[]
    remoteVaultId?: string
  }): Promise<void>
  listRemoteVaults(session: DestructiveSession): Promise<{ id: string }[]>
  deleteRemoteVault(session: DestructiveSession, remoteVaultId: string): Promise<void>
  deleteAccount(session: DestructiveSession, operationId: string): Promise<DeletionOutcome>
  getAccountDeletionStatus(workerUrl: string, operationId: string): Promise<DeletionOutcome>
  clearSession(): Promise<void>
  isRemoteVaultMissing(error: unknown): boolean
  isAccountMissing(error: unknown): boolean
  now?(): number
  createOperationId?(): string
  cancelTimeoutMs?: number
}

/** Thrown to end an action, with the result for its caller. */
class Refusal extends Error {
  readonly code: DestructiveFailureCode
  readonly stage?: DestructiveFailure['stage']

  constructor(code: DestructiveFailureCode, message: string, stage?: DestructiveFailure['stage']) {
    super(message)
    this.code = code
    this.stage = stage
  }
}

const needsSession = (phase?: string) => {
  if (phase === 'remote_operation_unknown')
    return 'The deletion operation is no longer known remotely. Sign in to the intended account to retry without blocking other sync work.'
  if (phase === 'remote_reauthentication_required')
    return 'The deletion operation is still pending. Sign in to the intended account to resume it without blocking other sync work.'
  return 'Sign in to the intended account before retrying deletion.'
}

/**
 * Deletes a cloud vault or the whole account. Each step is noted before it is taken, so that a retry goes on where a
 * crash or a lost response left it, and no sync runs in between.
 */
export function createDestructiveActionExecutor(adapter: DestructiveActionAdapter) {
  const {
    coordinator,
    now = Date.now,
    createOperationId = randomUUID,
    cancelTimeoutMs = DESTRUCTIVE_CANCEL_TIMEOUT_MS,
  } = adapter
  const journal = openDestructiveActionJournal(adapter, now)
  let isExecuting = false
  let reconciling: Promise<DestructiveActionStatus | null> | null = null

  const pending = journal.pending()
  if (journal.isCorrupt) {
    coordinator.acquireExclusiveLease({ leaseId: 'destructive-recovery-required', kind: 'account_delete' })
  } else if (pending && blocksSync(pending)) {
    coordinator.acquireExclusiveLease({ leaseId: pending.operationId, kind: pending.kind })
  }

  function releaseUnlessBlocking(operationId: string): void {
    const left = journal.pending()
    if (!left || !blocksSync(left)) coordinator.releaseExclusiveLease(operationId)
  }

  function status(): DestructiveActionStatus | null {
    const journaled = journal.pending()
    if (!journaled && !journal.isCorrupt) return null
    return {
      kind: journaled?.kind ?? 'account_delete',
      phase: journaled?.phase ?? 'recovery_required',
      localCleanupCompleted: journal.hasReached('local_cleanup_complete'),
      remoteDeletionCompleted: journal.hasReached('remote_delete_complete'),
      recoveryRequired: true,
      blocksSync: !journaled || blocksSync(journaled),
      sessionCleared: false,
    }
  }

  /** Asks the service how far the account's deletion is. Without a session the user has to come back for the rest. */
  async function verifyAccountDeletion(session: DestructiveSession | null): Promise<void> {
    if (journal.pending()!.version === 1) {
      if (session) await journal.change({ version: 2, workerUrl: session.workerUrl })
      else if (!journal.hasReached('remote_delete_complete')) await journal.moveTo('remote_reauthentication_required')
    }
    const { workerUrl, operationId } = journal.pending()!
    if (!workerUrl || journal.hasReached('remote_delete_complete')) return
    const outcome = await adapter.getAccountDeletionStatus(workerUrl, operationId).catch(() => null)
    if (outcome === 'completed') await journal.moveTo('remote_delete_complete')
    else if (!session)
      await journal.moveTo(outcome === 'unknown' ? 'remote_operation_unknown' : 'remote_reauthentication_required')
  }

  async function stopRuns(): Promise<void> {
    const run = coordinator.status()
    if (run && isActiveRunState(run.state)) {
      coordinator.cancel(run.runId)
      const ended = await Promise.race([
        coordinator.waitForTerminal(run.runId).then(() => true),
        sleep(cancelTimeoutMs, false, { ref: false }),
      ])
      if (!ended)
        throw new Refusal(
          'cancel_timeout',
          'The active sync did not stop in time. No destructive remote call was made.',
        )
    }
    await journal.moveTo('runs_stopped')
  }

  async function cleanUp(remoteVaultId?: string): Promise<void> {
    const failed = async (message: string) => {
      await journal.moveTo('local_cleanup_failed')
      throw new Refusal('local_cleanup_failed', message)
    }
    const bindings = (await adapter.listBindings()).filter(
      (binding) => !remoteVaultId || binding.remoteVaultId === remoteVaultId,
    )
    for (const binding of bindings) {
      const answer = await adapter.disconnectBinding(binding)
      if (!answer.ok && answer.code !== 'binding_not_found') await failed(answer.message)
    }
    const affectedRemoteVaultIds = [...new Set(bindings.map((binding) => binding.remoteVaultId))]
    const { kind } = journal.pending()!
    await adapter
      .cleanupLocalState({ kind, affectedRemoteVaultIds, ...(remoteVaultId && { remoteVaultId }) })
      .catch(() => failed('Local sync cleanup could not be completed. No destructive remote call was made.'))
    await journal.moveTo('local_cleanup_complete')
  }

  async function deleteRemotely(session: DestructiveSession, remoteVaultId?: string): Promise<void> {
    const { phase, operationId } = journal.pending()!
    /** The request may have arrived, even if its response did not. */
    const wasSent = phase === 'remote_call_started' || phase === 'remote_call_failed'
    await journal.moveTo('remote_call_started')
    let outcome: DeletionOutcome = 'completed'
    try {
      if (remoteVaultId) await adapter.deleteRemoteVault(session, remoteVaultId)
      else outcome = await adapter.deleteAccount(session, operationId)
    } catch (error) {
      const isGone = remoteVaultId ? adapter.isRemoteVaultMissing(error) : wasSent && adapter.isAccountMissing(error)
      if (!isGone) {
        await journal.moveTo('remote_call_failed')
        throw remoteVaultId
          ? new Refusal(
              'remote_delete_failed',
              'Local sync was disconnected, but the cloud vault was not deleted. Retry deletion safely.',
            )
          : new Refusal(
              'account_delete_failed',
              'Local sync was disconnected, but account deletion did not complete. Retry deletion safely.',
            )
      }
    }
    if (outcome === 'in_progress')
      throw new Refusal(
        'account_delete_failed',
        'Account deletion is still being processed remotely. Retry to verify completion.',
      )
    if (outcome === 'unknown')
      throw new Refusal('account_delete_failed', 'The account deletion operation could not be verified. Retry safely.')
    await journal.moveTo('remote_delete_complete')
  }

  async function perform(request: DestructiveActionRequest, operationId: string): Promise<DestructiveActionResult> {
    const { kind, expectedUserId } = request
    const remoteVaultId = kind === 'remote_vault_delete' ? request.remoteVaultId : undefined
    const scopeFingerprint = textFingerprint(expectedUserId)
    const earlier = journal.pending()
    const isSame =
      earlier?.kind === kind && earlier.scopeFingerprint === scopeFingerprint && earlier.remoteVaultId === remoteVaultId
    if (earlier && !isSame)
      throw new Refusal(
        'recovery_required',
        'Finish recovery for the earlier destructive action before starting another one.',
        'validation',
      )

    const session = await adapter.loadSession()
    if (session && session.userId !== expectedUserId)
      throw new Refusal('scope_mismatch', 'The signed-in account changed before deletion could begin.', 'validation')
    if (earlier?.kind === 'account_delete') await verifyAccountDeletion(session)
    const isDeleted = () => journal.hasReached('remote_delete_complete')
    if (!session && !(kind === 'account_delete' && isDeleted()))
      throw new Refusal('session_missing', needsSession(journal.pending()?.phase), 'validation')

    if (!earlier) {
      await journal.begin(
        remoteVaultId
          ? { version: 1, operationId, kind, scopeFingerprint, remoteVaultId }
          : { version: 2, operationId, kind, scopeFingerprint, workerUrl: session!.workerUrl },
      )
    }
    if (!journal.hasReached('runs_stopped')) await stopRuns()
    if (!journal.hasReached('local_cleanup_complete')) await cleanUp(remoteVaultId)
    if (!isDeleted()) await deleteRemotely(session!, remoteVaultId)
    if (kind === 'account_delete') {
      await adapter.clearSession().catch(() => {
        throw new Refusal(
          'session_cleanup_failed',
          'The account was deleted, but local sign-out cleanup needs to be retried.',
        )
      })
    }
    await journal.clear()
    return {
      ok: true,
      action: kind,
      disposition: earlier ? 'resumed' : 'completed',
      localCleanupCompleted: true,
      remoteDeletionCompleted: true,
      sessionCleared: kind === 'account_delete',
    }
  }

  function failureOf(error: unknown, action: DestructiveActionKind): DestructiveFailure {
    const phase = journal.pending()?.phase ?? 'validation'
    if (error instanceof Refusal) return destructiveFailure(action, error.code, error.message, error.stage ?? phase)
    console.error('[sync] a deletion failed:', error)
    return phase !== 'validation' && phaseReached(phase, 'remote_delete_complete')
      ? destructiveFailure(
          action,
          'finalization_failed',
          'Deletion completed, but local recovery bookkeeping still needs to be finalized.',
          phase,
        )
      : destructiveFailure(
          action,
          'local_cleanup_failed',
          'The destructive action could not be journaled or cleaned up safely. Retry before syncing.',
          phase,
        )
  }

  async function reconcileAccount(earlier: DestructiveActionJournal): Promise<DestructiveActionStatus | null> {
    try {
      const session = await adapter.loadSession()
      const isSameUser = session !== null && textFingerprint(session.userId) === earlier.scopeFingerprint
      await verifyAccountDeletion(isSameUser ? session : null)
      if (!journal.hasReached('remote_delete_complete')) return status()
      // Another user may have signed in since, whose session must stay.
      const sessionCleared = isSameUser || session === null
      if (sessionCleared) await adapter.clearSession()
      await journal.clear()
      return {
        kind: 'account_delete',
        phase: 'remote_delete_complete',
        localCleanupCompleted: true,
        remoteDeletionCompleted: true,
        recoveryRequired: false,
        blocksSync: false,
        sessionCleared,
      }
    } catch (error) {
      console.error('[sync] could not look after the deletion of the account:', error)
      return status()
    } finally {
      releaseUnlessBlocking(earlier.operationId)
    }
  }

  /** A cloud vault that is gone stands in no list any more, so that its deletion could not be requested again. */
  async function reconcileVault(earlier: DestructiveActionJournal): Promise<DestructiveActionStatus | null> {
    const { operationId, scopeFingerprint, remoteVaultId } = earlier
    try {
      const session = await adapter.loadSession()
      if (!session || textFingerprint(session.userId) !== scopeFingerprint) return status()
      const listed = await adapter.listRemoteVaults(session)
      if (listed.some(({ id }) => id === remoteVaultId)) return status()
      const { userId: expectedUserId } = session
      await perform({ kind: 'remote_vault_delete', expectedUserId, remoteVaultId: remoteVaultId! }, operationId)
    } catch (error) {
      console.error('[sync] could not look after the deletion of a cloud vault:', error)
    } finally {
      releaseUnlessBlocking(operationId)
    }
    return status()
  }

  return {
    /** Returns the deletion that is not finished yet, or null. */
    status,

    /** Never throws. */
    async execute(request: DestructiveActionRequest): Promise<DestructiveActionResult> {
      const { kind } = request
      await reconciling
      if (isExecuting)
        return destructiveFailure(kind, 'operation_busy', 'Another destructive sync action is already running.')
      if (journal.isCorrupt)
        return destructiveFailure(
          kind,
          'recovery_required',
          'An interrupted destructive action needs manual recovery before sync can continue.',
        )
      const earlier = journal.pending()
      const operationId = earlier?.operationId ?? createOperationId()
      if (!coordinator.acquireExclusiveLease({ leaseId: operationId, kind: earlier?.kind ?? kind }))
        return destructiveFailure(kind, 'operation_busy', 'Another sync lifecycle action is already running.')
      isExecuting = true
      try {
        return await perform(request, operationId)
      } catch (error) {
        return failureOf(error, kind)
      } finally {
        isExecuting = false
        releaseUnlessBlocking(operationId)
      }
    },

    /** Looks whether the service has meanwhile finished a deletion, and does the rest of it then. Never throws. */
    async reconcile(): Promise<DestructiveActionStatus | null> {
      const earlier = journal.pending()
      // A running deletion moves on by itself.
      if (isExecuting || !earlier) return status()
      const reconcileEarlier = earlier.kind === 'account_delete' ? reconcileAccount : reconcileVault
      reconciling ??= reconcileEarlier(earlier).finally(() => {
        reconciling = null
      })
      return reconciling
    },
  }
}
