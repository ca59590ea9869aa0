import { rmdir } from 'node:fs/promises'
import type { SystemKeystore } from '#desktop'
import { errorText } from '#shared/result.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { SECURE_STORAGE_TEXT } from '#shared/sync/binding/index.ts'
import {
  isActiveRunState,
  type CancelConnectionResult,
  type ConfirmConnectionRequest,
  type ConfirmConnectionResult,
  type ConnectionSetupStatus,
  type ConnectionStatusResult,
  type PreviewConnectionRequest,
  type PreviewConnectionResult,
  type RecoverConnectionRequest,
  type RecoverConnectionResult,
  type SyncCredentials,
  type SyncResult,
  syncErrorText,
  type SyncRunSnapshot,
} from '#shared/sync/service/index.ts'
import type { RecoveryGate } from '../changes/index.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import { realFolder } from '../vault-connections.ts'
import { createCompletionStore } from './completion-store.ts'
import { createInitialSyncExecutor, type InitialSyncPorts } from './initial-sync-executor.ts'
import { createConnectionSetupCoordinator, type ConnectionInput } from './setup-coordinator.ts'
import { withoutSetupSecrets } from './setup-record.ts'
import { reconcileSetupRecovery, type SetupRecoveryPorts } from './setup-recovery.ts'
import { ConnectionSetupReviewRequiredError } from './setup-review.ts'
import type { ConnectionSetupInput, ConnectionSetupRecord } from './types.ts'

const UNVERIFIED_SETUP = 'Sync recovery evidence could not be verified. Yorv preserved the pending setup for review.'
const RESTARTED =
  'The app restarted before first-sync activation finished. Yorv did not replace the live folder. Review recovery before retrying.'

export interface ConnectionControlPorts extends Omit<SetupRecoveryPorts, 'gate'> {
  preferences: { getPreference(key: string): string | null; setPreference(key: string, value: string): Promise<void> }
  keystore: Pick<SystemKeystore, 'unlock'>
  gate: Pick<
    RecoveryGate,
    'verifyRecoveryEvidence' | 'hasUnverifiedSyncEvidence' | 'hasOrphanRecoveryJournal' | 'collectKnownBindings'
  >
  coordinator: Pick<SyncRunCoordinator, 'status' | 'cancel' | 'exclusiveLeaseStatus'>
  startRun: InitialSyncPorts['runs']['startSyncRun']
  bindVaultSafely(localPath: string, remoteVaultId: string): Promise<{ ok: true } | { ok: false; error: string }>
  /** Removes the snapshot of the folder that earlier versions took. */
  removeRecoveryArtifact(setup: ConnectionSetupRecord): Promise<{ ok: boolean; error?: string }>
  buildInspectionInput(endpoint: ConnectionSetupInput, credentials: SyncCredentials): Promise<ConnectionInput>
}

interface Refusal {
  ok: false
  error: string
  code?: string
}

const refuse = (error: string): Refusal => ({ ok: false, error })
const needsRecovery = (error: string) => ({ ok: false, code: 'recovery_required', error }) as const

/** The stored reason of a review is for us: it lists what has changed by its codes. */
function describeSetback({ stage, lastError }: ConnectionSetupRecord, fallback: string): string {
  if (stage !== 'review_required') return lastError ?? fallback
  return lastError?.includes('revalidation_failed')
    ? 'Yorv could not compare both sides once more, so nothing was synced. Review a fresh comparison before retrying.'
    : 'The endpoints changed. Review a fresh comparison before retrying.'
}

/**
 * Whether the service holds files that were not committed. Once it has let them expire there is nothing to take back, and
 * who can't reach it any more could otherwise never sign out.
 */
const isStaged = ({ atomicInitialUpload: upload }: ConnectionSetupRecord): boolean =>
  upload?.phase === 'prepared' && Date.now() < upload.expiresAt!

export type ConnectionControl = ReturnType<typeof createConnectionControl>

/** Connects a folder to a cloud vault for the first time: preview, confirmation, first run, activation. */
export function createConnectionControl(ports: ConnectionControlPorts) {
  const { setups, gate, coordinator, keystore, recordActivity, buildInspectionInput } = ports
  const completion = createCompletionStore(ports.preferences)

  async function removeArtifact(setup: ConnectionSetupRecord, fallback: string): Promise<void> {
    const removed = await ports
      .removeRecoveryArtifact(setup)
      .catch((error: unknown) => ({ ok: false, error: errorText(error) }))
    recordActivity(setup, removed.ok ? 'cleared' : 'required')
    if (!removed.ok) throw new Error(removed.error || fallback)
  }

  const executor = createInitialSyncExecutor(setups, {
    runs: { startSyncRun: ports.startRun, getSyncRunStatus: coordinator.status, cancelSyncRun: coordinator.cancel },
    async bind(localPath, remoteVaultId) {
      const bound = await ports.bindVaultSafely(localPath, remoteVaultId)
      if (!bound.ok) throw new Error(bound.error)
    },
    recovery: {
      prepare: async (setup) => recordActivity(setup, 'prepared'),
      initialRunFailed: async (setup) => recordActivity(setup, 'required'),
      activationSucceeded: (setup) => removeArtifact(setup, 'local recovery snapshot could not be removed'),
    },
    persistCompletion: completion.persist,
  })
  const previews = createConnectionSetupCoordinator(setups, executor)

  const runOf = ({ runId }: ConnectionSetupRecord): SyncRunSnapshot | null =>
    runId === undefined ? null : coordinator.status(runId)
  const activeRunOf = (setup: ConnectionSetupRecord) => {
    const run = runOf(setup)
    return run && isActiveRunState(run.state) ? run : null
  }
  const activeStatus = (setup: ConnectionSetupRecord, run: SyncRunSnapshot): ConnectionSetupStatus => ({
    state: run.state === 'cancel_requested' ? 'cancel_requested' : 'running',
    setup: withoutSetupSecrets(setup),
    run,
  })

  /** What went wrong, or is still to be decided, with a setup that has no run under way. */
  async function attentionStatus(id: string): Promise<ConnectionSetupStatus> {
    const setup = await setups.require(id)
    const run = runOf(setup)
    const isReview = setup.stage === 'review_required'
    return {
      state: isReview ? 'review_required' : 'recovery_required',
      setup: withoutSetupSecrets(setup),
      ...(run && { run }),
      message: describeSetback(setup, 'This first connection needs your attention before sync can continue.'),
    }
  }

  async function readConnectionStatus(setupId?: string): Promise<ConnectionStatusResult> {
    if (await gate.hasUnverifiedSyncEvidence()) return refuse(UNVERIFIED_SETUP)
    const setup = await setups.load()
    const completed = completion.read()
    const isAskedFor = completed && (setupId === undefined || completed.setupId === setupId)
    if (!setup) return { ok: true, status: isAskedFor ? completed : null }
    if (setupId !== undefined && setup.id !== setupId)
      return isAskedFor ? { ok: true, status: completed } : refuse('This connection setup is no longer current.')
    const active = activeRunOf(setup)
    if (active) return { ok: true, status: activeStatus(setup, active) }
    if (await gate.hasOrphanRecoveryJournal()) return refuse(UNVERIFIED_SETUP)

    if (runOf(setup) || setup.stage === 'activation_pending') {
      if ((await executor.reconcile(setup.id)) === 'activated') {
        const status = completion.read()
        return status?.setupId === setup.id
          ? { ok: true, status }
          : refuse('Sync activated but its completion record is unavailable.')
      }
    } else if (setup.stage === 'confirmed' || setup.stage === 'snapshot_ready' || setup.stage === 'run_started') {
      recordActivity(setup, 'required')
      await setups.transition(setup.id, 'recovery_required', { lastError: RESTARTED })
    }
    return { ok: true, status: await attentionStatus(setup.id) }
  }

  async function cancelRun(setup: ConnectionSetupRecord): Promise<CancelConnectionResult> {
    await executor.cancel(setup.id)
    const run = runOf(setup)
    if (!run) return refuse('The initial sync run is no longer available.')
    return run.state === 'cancel_requested'
      ? { ok: true, disposition: 'cancel_requested', status: activeStatus(setup, run) }
      : refuse('The initial sync run did not accept cancellation.')
  }

  /** Removes the folder only if it is empty, since its files would be the user's. */
  async function removeCreatedFolder(path: string): Promise<Refusal | null> {
    try {
      await rmdir(path)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'ENOTEMPTY' || code === 'EEXIST')
        return refuse('The new folder is no longer empty, so Yorv left it in place.')
      if (code !== 'ENOENT') return refuse(errorText(error) || 'Could not remove the staged empty folder.')
    }
    return null
  }

  async function cancelConnectionSetup(setupId: string): Promise<CancelConnectionResult> {
    if (await gate.hasUnverifiedSyncEvidence()) return needsRecovery(UNVERIFIED_SETUP)
    if (previews.cancelPreview(setupId)) return { ok: true, disposition: 'cleared' }
    const setup = await setups.load()
    if (setup?.id !== setupId) return { ok: true }
    if (setup.stage === 'activation_pending') {
      return refuse('This connection has already synced successfully. Finish activation instead of discarding it.')
    }
    if (activeRunOf(setup)) return cancelRun(setup)
    if (isStaged(setup))
      return refuse('Resume this connection before canceling so Yorv can safely abort the staged cloud upload.')
    const recovered = await reconcileSetupRecovery(ports, setup)
    if (!recovered.ok) return recovered
    if (setup.recoveryArtifactPath) {
      try {
        await removeArtifact(setup, 'The local recovery snapshot could not be removed safely.')
      } catch (error) {
        return refuse(errorText(error))
      }
    }
    const left = setup.createdDestination ? await removeCreatedFolder(setup.localPath) : null
    if (left) return left
    await setups.clear(setupId)
    return { ok: true, disposition: 'cleared' }
  }

  async function preview(request: PreviewConnectionRequest): Promise<PreviewConnectionResult> {
    const run = coordinator.status()
    if (run && isActiveRunState(run.state))
      return refuse('Wait for the active sync to stop before connecting another vault.')
    if (await setups.load()) {
      return refuse(
        'A previous first connection needs attention. Review, resume, or discard it before starting another.',
      )
    }
    if (completion.read()) return refuse('A completed first sync is waiting for acknowledgement.')
    // The setup keeps secrets, and they are never stored in the clear.
    if (!(await keystore.unlock())) return refuse(SECURE_STORAGE_TEXT)
    const localPath = realFolder(request.localPath)
    if (!localPath) return refuse('The selected local folder is unavailable.')
    try {
      const { remoteVaultId, remoteVaultName, mode } = request
      const input = await buildInspectionInput({ localPath, remoteVaultId, remoteVaultName, mode }, request)
      return { ok: true, review: await previews.preview(input) }
    } catch (error) {
      return refuse(syncErrorText(error) || 'Could not inspect the sync endpoints.')
    }
  }

  async function confirm({ setupId, ...credentials }: ConfirmConnectionRequest): Promise<ConfirmConnectionResult> {
    const draft = previews.heldPreview(setupId)
    if (!draft)
      return {
        ok: false,
        code: 'stale_review',
        error: 'This connection review is stale. Inspect both endpoints again.',
      }
    try {
      const input = await buildInspectionInput(draft, credentials)
      const setup = await previews.confirmAndStart(setupId, credentials, input)
      if (!setup.runId || setup.stage !== 'run_started') {
        return {
          ok: false,
          code: 'recovery_required',
          recoveryRequired: setup.stage === 'recovery_required',
          error: describeSetback(setup, 'Initial sync could not start safely.'),
        }
      }
      const run = runOf(setup)
      if (!run) return refuse('Initial sync started without a visible run.')
      const { localPath, remoteVaultId } = setup
      return { ok: true, setupId, localPath, remoteVaultId, run }
    } catch (error) {
      if (!(error instanceof ConnectionSetupReviewRequiredError))
        return refuse(syncErrorText(error) || 'Initial sync could not be completed safely.')
      const { message, review, reasons } = error
      return { ok: false, code: 'review_required', error: message, review, reasons }
    }
  }

  /** Puts a new preview in place of a setup whose endpoints have drifted. */
  async function reviewAgain(
    setup: ConnectionSetupRecord,
    credentials: SyncCredentials,
  ): Promise<RecoverConnectionResult> {
    if (setup.stage !== 'review_required') return refuse(`Connection setup cannot be reviewed from ${setup.stage}.`)
    const recovered = await reconcileSetupRecovery(ports, setup)
    if (!recovered.ok) return recovered
    let reviewId: string | undefined
    try {
      const review = await previews.refreshPersistedReview(setup.id, await buildInspectionInput(setup, credentials))
      reviewId = review.setup.id
      if (setup.recoveryArtifactPath)
        await removeArtifact(setup, 'The previous recovery snapshot could not be removed.')
      await setups.clear(setup.id)
      return { ok: true, status: null, review }
    } catch (error) {
      if (reviewId) previews.cancelPreview(reviewId)
      return refuse(syncErrorText(error) || 'The connection review could not be refreshed.')
    }
  }

  async function resume(setup: ConnectionSetupRecord, credentials: SyncCredentials): Promise<RecoverConnectionResult> {
    if (setup.stage !== 'recovery_required') return refuse(`Connection setup cannot resume from ${setup.stage}.`)
    if (setup.selectiveRecoveryGateState === 'binding_only') {
      const recovered = await reconcileSetupRecovery(ports, setup)
      if (!recovered.ok) return recovered
    } else if (!(await gate.verifyRecoveryEvidence())) return needsRecovery(UNVERIFIED_SETUP)
    await setups.transition(setup.id, 'confirmed', { lastError: undefined })
    const started = await executor.begin(setup.id, credentials)
    return started.runId && started.stage === 'run_started'
      ? readConnectionStatus(setup.id)
      : refuse(describeSetback(started, 'Initial sync could not resume safely.'))
  }

  async function recover(request: RecoverConnectionRequest): Promise<RecoverConnectionResult> {
    if (await gate.hasUnverifiedSyncEvidence()) return needsRecovery(UNVERIFIED_SETUP)
    const setup = await setups.load()
    if (setup?.id !== request.setupId) return refuse('This connection recovery is no longer current.')
    if (activeRunOf(setup)) return refuse('Wait for the current initial sync run to stop.')
    switch (request.action) {
      case 'review':
        return reviewAgain(setup, request)
      case 'resume':
        return resume(setup, request)
      case 'finalize':
        return setup.stage === 'activation_pending'
          ? readConnectionStatus(setup.id)
          : refuse(`Connection setup cannot finalize from ${setup.stage}.`)
      case 'discard': {
        const canceled = await cancelConnectionSetup(setup.id)
        return canceled.ok ? { ok: true, status: null } : canceled
      }
    }
  }

  /** The window asks for the status again and again, and each answer may take the setup a step further. */
  const inTurn = createSerialQueue()
  return {
    preview,
    confirm: (request: ConfirmConnectionRequest) => inTurn(() => confirm(request)),
    recover: (request: RecoverConnectionRequest) => inTurn(() => recover(request)),
    cancelConnectionSetup: (setupId: string) => inTurn(() => cancelConnectionSetup(setupId)),
    readConnectionStatus: (setupId?: string) => inTurn(() => readConnectionStatus(setupId)),
    async acknowledge(setupId: string): Promise<SyncResult> {
      if (completion.read()?.setupId !== setupId) return refuse('This connection completion is no longer current.')
      await completion.clear()
      return { ok: true }
    },
  }
}
