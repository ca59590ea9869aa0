import { existsSync } from 'node:fs'
import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { SyncSettingsStore } from '#shared/sync/index.ts'
import {
  type BindingEndpoint,
  type BindingLeaseToken,
  type LocalFileChange,
  type SyncNowResult,
  type SyncRunResult as RunResult,
  type SyncRunStartRequest,
  type SyncRunSuccess,
  type SyncStartResult,
} from '#shared/sync/service/index.ts'
import type { SettingsSealing } from '../../settings/index.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { SyncSelectiveRecoveryRequiredError } from '../binding-identity.ts'
import type { RecoveryGate, SelectiveRecoveryJournal } from '../changes/index.ts'
import type { Context } from '../context.ts'
import { runFirstSync, validateRunConnection, type ConnectionSetupStore } from '../first-connection/index.ts'
import type { RunExecutionContext, SyncRunCoordinator } from '../run-coordinator.ts'
import { runVaultSync } from '../run/index.ts'
import type { PullMutation, SyncRunOptions, SyncRunResult } from '../run/types.ts'
import type { SyncActivityHistory } from './activity-history.ts'
import { bindingControls } from './binding-controls.ts'
import { assertConnectedFolder } from './connected-folder.ts'
import { summarizeSyncError } from './error-messages.ts'
import type { SyncPreferences } from './preferences.ts'
import type { RunMarkerStore } from './run-markers.ts'
import { serviceFetch, type ConnectToService } from './service-fetch.ts'
import type { SyncBindings } from './sync-bindings.ts'

interface Given extends Pick<Context, 'getDb' | 'getVaultPath' | 'pages'> {
  preferences: SyncPreferences
  settings: SettingsSealing
  connect: ConnectToService
  spoolDir: string
  coordinator: SyncRunCoordinator
  gate: Pick<RecoveryGate, 'verifyRecoveryEvidence'>
  bindings: SyncBindings
  setups: ConnectionSetupStore
  markers: RunMarkerStore
  recordActivity(...activity: Parameters<SyncActivityHistory['recordRecovery']>): void
  journalFor(binding: BindingEndpoint, getLease: () => BindingLeaseToken | undefined): SelectiveRecoveryJournal
  markSyncWrite(path: string, hash: string): void
  /** Reports to the index and the windows what a run has changed. Its failures take nothing back. */
  followRun(
    localPath: string,
    result: Pick<SyncRunResult, 'localFileChanges' | 'stateSync'>,
    isDone: boolean,
  ): Promise<void>
  /** Never throws. */
  backUpVault(vault: string): Promise<unknown>
}

const refuse = (code: string, message: string) => ({ ok: false, code, message }) as const

/** Returns the result of a run for the windows, without parts that only the main process can read. */
function describeRun({ pull, ...result }: SyncRunResult): SyncRunSuccess {
  return {
    ok: true,
    ...result,
    pull: {
      downloaded: pull.downloaded.map(({ path, version }) => ({ path, version })),
      locallyDeleted: pull.locallyDeleted,
      renamed: pull.renamed.map(({ oldPath, newPath, blobId }) => ({ oldPath, newPath, blobId })),
      conflicts: pull.conflicts.map(({ path, localVersion, remoteVersion }) => ({ path, localVersion, remoteVersion })),
      failed: pull.failed,
    },
  }
}

/** What is left of the changes of a run that failed: those whose sync state was committed stay. */
const changesLeft = (vault: string, mutations: readonly PullMutation[]): LocalFileChange[] =>
  mutations.flatMap((mutation): LocalFileChange[] => {
    const isThere = (path: string) => existsSync(toAbsoluteVaultPath(vault, path))
    if (mutation.kind === 'rename') {
      const { oldPath, newPath } = mutation
      const isMoved = !isThere(oldPath) && isThere(newPath)
      return isMoved ? [{ path: newPath, oldPath, action: 'renamed', source: 'remote_move' }] : []
    }
    const { path } = mutation
    return isThere(path)
      ? [{ path, action: 'added', source: 'download' }]
      : [{ path, action: 'deleted', source: 'remote_delete' }]
  })

/** Runs the engine for the open vault, or for a folder that is being connected, so that a crash can be settled. */
export function createRunExecution(given: Given) {
  const { getDb, getVaultPath, pages, preferences, coordinator, gate, bindings, setups, markers } = given

  /** Stores everything that recovery needs, before the run may change a file. */
  async function prepare(
    journal: SelectiveRecoveryJournal,
    run: Parameters<RunMarkerStore['persistPrerequisite']>[0],
  ): Promise<void> {
    const { runId, startedAt, connection } = run
    try {
      if (connection.kind === 'provisional') await setups.bindRun(connection.setupId, runId)
      // A marker without a journal would stand for lost evidence, and stop sync for good.
      await journal.beginRun({ runId, startedAt, connection })
      await markers.persistPrerequisite(run)
      if (connection.kind === 'provisional') await setups.recordSelectiveRecoveryPrerequisite(connection.setupId, runId)
    } catch (cause) {
      throw new SyncSelectiveRecoveryRequiredError('selective_recovery_prerequisite_failed', { cause })
    }
  }

  /** Removes the records of a run that has left nothing open, the journal last. */
  async function finalize(journal: SelectiveRecoveryJournal, runId: string, setupId?: string): Promise<void> {
    await markers.clearPrerequisite(runId)
    if (setupId) await setups.recordSelectiveRecoveryCompleted(setupId, runId)
    await journal.finalizeCompletedRun(runId)
  }

  async function complete(journal: SelectiveRecoveryJournal, runId: string, setupId?: string): Promise<void> {
    await journal.completeRun()
    await finalize(journal, runId, setupId).catch((cause) => {
      throw new SyncSelectiveRecoveryRequiredError('selective_recovery_success_handshake_failed', { cause })
    })
  }

  /** Undoes what the run has begun. The error says whether all of it could be undone. */
  async function settleFailure(journal: SelectiveRecoveryJournal, runId: string, failure: unknown): Promise<void> {
    console.error('[sync] selective recovery execution failed', runId, summarizeSyncError(failure))
    let outcome: Awaited<ReturnType<SelectiveRecoveryJournal['recover']>>
    try {
      await journal.markRecoveryRequired(failure)
      outcome = await journal.recover(runId)
    } catch (cause) {
      await journal.markRecoveryRequired(cause).catch(() => {
        throw new SyncSelectiveRecoveryRequiredError('selective_recovery_error_persistence_failed', { cause })
      })
      throw cause instanceof SyncSelectiveRecoveryRequiredError
        ? cause
        : new SyncSelectiveRecoveryRequiredError('selective_recovery_reconciliation_failed', { cause })
    }
    if (outcome !== 'recovered') {
      throw new SyncSelectiveRecoveryRequiredError(
        outcome === 'none' ? 'selective_recovery_journal_missing' : 'selective_recovery_review_required',
        { cause: failure },
      )
    }
  }

  async function optionsFor(
    request: SyncRunStartRequest,
    { localPath, remoteVaultId }: BindingEndpoint,
    journal: SelectiveRecoveryJournal,
    { runId, signal, bindingLease, phaseChanged, progressChanged }: RunExecutionContext,
  ) {
    const { vaultKey, sessionToken, workerUrl, trigger } = request
    const db = getDb()
    return {
      vaultDir: localPath,
      vaultId: remoteVaultId,
      vaultKey,
      sessionToken,
      workerUrl,
      fetcher: serviceFetch,
      transport: given.connect(request, remoteVaultId),
      db,
      fs: createRootFileAccess(localPath),
      settings: given.settings,
      spoolDir: given.spoolDir,
      runId,
      trigger,
      signal,
      bindingLease,
      syncToggles: await SyncSettingsStore.loadTypeToggles(preferences),
      excludedFolders: await SyncSettingsStore.loadExcludedFolders(preferences),
      ...journal.hooks,
      onPhase: phaseChanged,
      onProgress(progress) {
        progressChanged(progress)
        pages.broadcast('sync:progress', progress)
      },
    } satisfies SyncRunOptions
  }

  async function startRun(request: SyncRunStartRequest): Promise<SyncStartResult> {
    if (!(await gate.verifyRecoveryEvidence())) {
      return refuse(
        'interrupted_run_requires_recovery',
        'Sync recovery evidence could not be verified. Yorv preserved it for review.',
      )
    }
    const open = await bindings.currentBinding()
    const checked = validateRunConnection(request, {
      vaultPath: open?.localPath ?? getVaultPath(),
      remoteVaultId: open?.remoteVaultId ?? null,
      setup: await setups.load(),
    })
    if (!checked.ok) return checked
    const { provisional, ...binding } = checked.endpoint
    if (!existsSync(binding.localPath)) return refuse('no_vault_path', 'The selected local folder is unavailable.')
    const { trigger = 'unknown', connection } = request
    if (!provisional && trigger !== 'manual' && (await bindingControls.isPaused(getDb(), binding)))
      return refuse('sync_paused', 'Automatic sync is paused for this vault. Use Sync now for a one-time sync.')

    const setupId = provisional && connection?.kind === 'provisional' ? connection.setupId : undefined
    let lease: BindingLeaseToken | undefined
    const journal = given.journalFor(binding, () => lease)
    const vault = getVaultPath()
    /** The watcher knows the files by the name under which the vault was opened. */
    const markSyncWrite = (path: string, hash: string) =>
      given.markSyncWrite(
        vault && open?.localPath === binding.localPath ? vault + path.slice(binding.localPath.length) : path,
        hash,
      )

    function runCore(
      options: Awaited<ReturnType<typeof optionsFor>> & Pick<SyncRunOptions, 'markSyncWrite'>,
    ): Promise<SyncRunResult> {
      if (!setupId) return runVaultSync(options)
      const { runId, signal, db, fs, vaultKey, transport, syncToggles, excludedFolders } = options
      return runFirstSync({
        setups,
        setupId,
        input: {
          db,
          fs,
          endpoint: binding,
          localPath: binding.localPath,
          runId,
          vaultKey,
          transport,
          syncToggles,
          excludedFolders,
          signal,
          onProgress: options.onProgress,
        },
        runEngine: (more) => runVaultSync({ ...options, ...more }),
      })
    }
    const mutations: PullMutation[] = []
    const followRun = (runId: string, result: Parameters<Given['followRun']>[1], isDone: boolean) =>
      given
        .followRun(binding.localPath, result, isDone)
        .catch((error) =>
          console.error(
            '[sync] committed run post-processing failed',
            runId,
            summarizeSyncError(error, 'post_processing_failed'),
          ),
        )

    return coordinator.start({
      ...binding,
      trigger,
      connection: setupId ? { kind: 'provisional', setupId } : { kind: 'active' },
      async beforeExecute(run, bindingLease) {
        lease = bindingLease
        await prepare(journal, run)
      },
      async execute(context): Promise<RunResult> {
        const { runId, signal } = context
        let result: SyncRunResult
        try {
          if (!provisional) await assertConnectedFolder(getDb(), binding)
          const options = await optionsFor({ ...request, trigger }, binding, journal, context)
          result = await runCore({
            ...options,
            markSyncWrite,
            onBeforeLocalPathMutation(mutation) {
              mutations.push(mutation)
              return options.onBeforeLocalPathMutation(mutation)
            },
          })
          await complete(journal, runId, setupId)
        } catch (failure) {
          try {
            await settleFailure(journal, runId, failure)
          } catch (error) {
            given.recordActivity(binding, runId, 'required', provisional ? 'provisional' : 'active')
            throw error
          } finally {
            if (mutations.length > 0)
              await followRun(runId, { localFileChanges: changesLeft(binding.localPath, mutations) }, false)
          }
          // Otherwise the next check does it.
          await finalize(journal, runId, setupId).catch(() => {})
          throw signal.aborted ? signal.reason : failure
        }
        context.phaseChanged('post-processing')
        await followRun(runId, result, !result.pull.failed.length && !result.push.failed.length)
        // The backup may take minutes, and the run doesn't wait for it.
        if (!provisional) void given.backUpVault(binding.localPath)
        return describeRun(result)
      },
    })
  }

  return {
    startRun,
    /** Waits for the end of the run. */
    async syncNow(request: SyncRunStartRequest): Promise<SyncNowResult> {
      const started = await startRun(request)
      if (!started.ok) return { ok: false, error: started.message }
      const { result } = (await coordinator.waitForTerminal(started.run.runId)) ?? {}
      if (!result) return { ok: false, error: 'Sync ended without a result.' }
      return result.ok ? result : { ok: false, error: result.error.message, code: result.error.code }
    },
  }
}
