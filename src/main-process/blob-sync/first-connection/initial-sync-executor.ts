import { errorText } from '#shared/result.ts'
import {
  isActiveRunState,
  type ConvergenceEvidence,
  type FirstConnectCompletionCounts,
  type SyncCancelResult,
  type SyncCredentials,
  type SyncRunResult,
  type SyncRunSnapshot,
  type SyncStartResult,
} from '#shared/sync/service/index.ts'
import { expectedTransferCounts, isConvergenceEvidenceValid } from './convergence.ts'
import type { ConnectionSetupStore } from './setup-store.ts'
import type { ConnectionSetupRecord } from './types.ts'

export interface InitialSyncPorts {
  runs: {
    startSyncRun(
      request: SyncCredentials & {
        vaultId: string
        trigger: 'manual'
        connection: { kind: 'provisional'; setupId: string }
      },
    ): Promise<SyncStartResult>
    getSyncRunStatus(runId: string): SyncRunSnapshot | null
    cancelSyncRun(runId: string): SyncCancelResult
  }
  /** Throws with the text of a refusal. */
  bind(localPath: string, remoteVaultId: string): Promise<void>
  recovery: {
    prepare(setup: ConnectionSetupRecord): Promise<void>
    initialRunFailed(setup: ConnectionSetupRecord): Promise<void>
    activationSucceeded(setup: ConnectionSetupRecord): Promise<void>
  }
  persistCompletion(setup: ConnectionSetupRecord): Promise<void>
}

export type InitialSyncOutcome = 'running' | 'activated' | 'recovery_required'

const UNVERIFIED = 'initial sync convergence could not be verified'

const isSameEndpoint = (run: SyncRunSnapshot, { localPath, remoteVaultId }: ConnectionSetupRecord) =>
  run.localPath === localPath && run.remoteVaultId === remoteVaultId

function summarizeRunCounts(result: SyncRunResult): FirstConnectCompletionCounts {
  if (!result.ok) {
    return { downloaded: 0, uploaded: 0, deletedLocally: 0, deletedFromCloud: 0, conflictsPreserved: 0, autoMerged: 0 }
  }
  return {
    downloaded: result.pull.downloaded.length,
    uploaded: result.push.uploaded.length,
    deletedLocally: result.pull.locallyDeleted.length,
    deletedFromCloud: result.push.deleted.length,
    conflictsPreserved: result.conflictsResolved.length,
    autoMerged: result.autoMerged.length,
    unavailableCloudFiles: result.firstConnectConvergence?.unavailableRemoteFileCount ?? 0,
  }
}

/** What became of its run is settled, and the user decides how the setup goes on. */
const awaitsUser = ({ stage }: ConnectionSetupRecord) => stage === 'review_required' || stage === 'recovery_required'

/** Why the first run of a setup does not count, or the proof that it does. */
function judgeRun({ state, result }: SyncRunSnapshot): string | ConvergenceEvidence {
  if (state !== 'succeeded') return result && !result.ok ? result.error.message : `initial sync ${state}`
  const evidence = result?.ok ? result.firstConnectConvergence : undefined
  if (evidence && evidence.reasons.length > 0) return `initial sync is incomplete: ${evidence.reasons.join(',')}`
  return isConvergenceEvidenceValid(evidence) ? evidence : UNVERIFIED
}

export type InitialSyncExecutor = ReturnType<typeof createInitialSyncExecutor>

/** Starts the first run of a confirmed setup, and binds the folder once that run has proven itself. */
export function createInitialSyncExecutor(setups: ConnectionSetupStore, ports: InitialSyncPorts) {
  const { runs, bind, recovery, persistCompletion } = ports

  async function fail(given: ConnectionSetupRecord, message: string): Promise<'recovery_required'> {
    const stored = await setups.load()
    const setup = stored?.id === given.id ? stored : given
    if (!awaitsUser(setup)) {
      await recovery.initialRunFailed(setup).catch(() => {})
      await setups.transition(setup.id, 'recovery_required', { lastError: message })
    }
    return 'recovery_required'
  }

  async function start(setup: ConnectionSetupRecord, credentials: SyncCredentials): Promise<ConnectionSetupRecord> {
    const { id, remoteVaultId: vaultId, stage } = setup
    if (stage === 'confirmed') {
      await recovery.prepare(setup)
      await setups.transition(id, 'snapshot_ready')
    }
    const connection = { kind: 'provisional', setupId: id } as const
    const started = await runs.startSyncRun({ ...credentials, vaultId, trigger: 'manual', connection })
    if (!started.ok) throw new Error(started.message)
    if (!isSameEndpoint(started.run, setup)) throw new Error('initial sync joined a different endpoint')
    return setups.bindRun(id, started.run.runId)
  }

  /** Can be repeated until all of it is done. */
  async function finalizeActivation(setup: ConnectionSetupRecord): Promise<InitialSyncOutcome> {
    try {
      await bind(setup.localPath, setup.remoteVaultId)
    } catch (error) {
      return fail(setup, errorText(error) || 'sync binding activation failed')
    }
    try {
      await persistCompletion(setup)
      await recovery.activationSucceeded(setup)
      await setups.clear(setup.id)
      return 'activated'
    } catch (error) {
      await setups.recordActivationError(setup.id, errorText(error) || 'sync activation finalization failed')
      return 'recovery_required'
    }
  }

  return {
    /** A start that fails leaves the setup for recovery. Throws only when there is no such setup. */
    async begin(id: string, credentials: SyncCredentials): Promise<ConnectionSetupRecord> {
      const setup = await setups.require(id)
      if (setup.stage !== 'confirmed' && setup.stage !== 'snapshot_ready')
        throw new Error(`connection setup cannot start from ${setup.stage}`)
      try {
        return await start(setup, credentials)
      } catch (error) {
        const current = await setups.load()
        await recovery.initialRunFailed(current ?? setup).catch(() => {})
        if (current?.id !== id) throw error
        // The run itself may have found that the plan no longer holds, or have failed, before it was bound here.
        if (awaitsUser(current)) return current
        return setups.transition(id, 'recovery_required', {
          lastError: errorText(error) || 'initial sync could not start',
        })
      }
    },

    /** Brings the setup in line with what came of its run. */
    async reconcile(id: string): Promise<InitialSyncOutcome> {
      const setup = await setups.require(id)
      if (setup.stage === 'activation_pending') return finalizeActivation(setup)
      if (awaitsUser(setup)) return 'recovery_required'
      if (!setup.runId) throw new Error('connection setup has no run ID')
      const run = runs.getSyncRunStatus(setup.runId)
      if (!run || !isSameEndpoint(run, setup)) return fail(setup, 'initial sync run identity could not be verified')
      if (isActiveRunState(run.state)) return 'running'
      const evidence = judgeRun(run)
      if (typeof evidence === 'string') return fail(setup, evidence)
      const completionCounts = summarizeRunCounts(run.result!)
      if (!expectedTransferCounts(setup, completionCounts, evidence)) return fail(setup, UNVERIFIED)
      const activating = await setups.transition(id, 'activation_pending', {
        completionCounts,
        convergenceEvidence: evidence,
      })
      return finalizeActivation(activating)
    },

    async cancel(id: string): Promise<void> {
      const { runId } = await setups.require(id)
      if (!runId) throw new Error('connection setup has no active run')
      const canceled = runs.cancelSyncRun(runId)
      if (!canceled.ok) throw new Error(canceled.message)
    },
  }
}
