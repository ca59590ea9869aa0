import { join } from 'node:path'
import { errorText } from '#shared/result.ts'
import { SyncSettingsStore } from '#shared/sync/index.ts'
import {
  configureSyncClientIdentity,
  sharedBindingLease,
  type BindingEndpoint,
  type BindingLeaseToken,
} from '#shared/sync/service/index.ts'
import { handleChecked } from '../channels/index.ts'
import type { SettingsStore } from '../settings/index.ts'
import type { SyncProjections } from '../sync-host/projections/index.ts'
import { createRootFileAccess } from '../vault/files/index.ts'
import type { SyncWriteMarks } from '../watcher/index.ts'
import { createAccountSession } from './account-session.ts'
import { SyncBlobIdLookup } from './blob-id-lookup.ts'
import {
  createRecoveryGate,
  createSelectiveRecoveryJournal,
  createSelectiveRecoveryStore,
  createWholeTreeRecovery,
} from './changes/index.ts'
import type { Context } from './context.ts'
import { createSyncActivityHistory } from './control/activity-history.ts'
import { bindingControls } from './control/binding-controls.ts'
import { registerBindingChannels } from './control/binding-channels.ts'
import { registerDecisionChannels } from './control/decision-channels.ts'
import { registerDeletionChannels } from './control/deletion-channels.ts'
import { summarizeSyncError, syncErrorMessage } from './control/error-messages.ts'
import { createRunFollower } from './control/follow-run.ts'
import { createSyncHealthEvidence } from './control/health-evidence.ts'
import { createLocalCleanup } from './control/local-cleanup.ts'
import { createRunExecution } from './control/run-execution.ts'
import { createRunMarkerStore } from './control/run-markers.ts'
import { connectToService } from './control/service-fetch.ts'
import { createSignOut } from './control/sign-out.ts'
import { createSyncBindings } from './control/sync-bindings.ts'
import { verifiedConnections } from './control/vault-connection-registry.ts'
import {
  createConnectionControl,
  createConnectionSetupStore,
  registerConnectionChannels,
} from './first-connection/index.ts'
import { syncRunIdSchema, syncRunStartSchema, syncRunStatusSchema, syncSaveSessionSchema } from './input-schemas.ts'
import { createSyncRunCoordinator } from './run-coordinator.ts'
import { syncServiceOrigin } from './service-origin.ts'
import { VAULT_CONNECTIONS_KEY } from './vault-connections.ts'
import { registerWeeklyBackup } from './weekly-backup.ts'

type Given = Context &
  Pick<SyncProjections, 'isVaultConnected'> &
  Pick<SyncWriteMarks, 'markSyncWrite'> & {
    settings: Pick<SettingsStore, 'applySyncedSettings' | 'portableSettingsSnapshot' | 'sealSecret'>
  }

const reportTo = (what: string) => (error: unknown) =>
  console.error(`[sync] failed to persist ${what}`, summarizeSyncError(error, 'persistence_failed'))

/** The signed-in account, and all that the blob engine offers to the windows. Both engines' builds use it. */
export function registerSyncService(context: Given, version: string, connect = connectToService): void {
  const { channels, dataFolder, desktop, getDb, index, pages } = context
  const { getPreference, storePreference: setPreference } = index
  configureSyncClientIdentity({
    platform: process.platform,
    arch: process.arch,
    instance: getPreference('sync.client_instance_id') ?? undefined,
    version,
  })
  const preferences = { getPreference, setPreference }
  const session = createAccountSession(desktop.keystore, preferences)
  const markers = createRunMarkerStore(preferences)
  const health = createSyncHealthEvidence(preferences)
  const history = createSyncActivityHistory(getDb)
  const setups = createConnectionSetupStore(preferences, desktop.keystore)
  const recoveryFolder = join(dataFolder, 'sync-recovery')
  const journals = createSelectiveRecoveryStore(recoveryFolder)
  const journalFor = (binding: BindingEndpoint, getLease?: () => BindingLeaseToken | undefined) =>
    createSelectiveRecoveryJournal({
      store: journals,
      db: getDb(),
      fs: createRootFileAccess(binding.localPath),
      binding,
      getLease,
    })
  const coordinator = createSyncRunCoordinator({
    bindingCoordinator: sharedBindingLease,
    errorForException: syncErrorMessage,
    onChanged(run) {
      markers.record(run).catch(reportTo('run recovery marker'))
      health.record(run).catch(reportTo('health evidence'))
      history.recordTerminal(run).catch(reportTo('activity history'))
      pages.broadcast('sync:run-state', run)
    },
  })
  const recordActivity = (...activity: Parameters<typeof history.recordRecovery>) =>
    void history.recordRecovery(...activity).catch(reportTo('recovery activity'))
  const { removeArtifact: removeRecoveryArtifact } = createWholeTreeRecovery(recoveryFolder)
  const gate = createRecoveryGate({
    coordinator,
    markers,
    setups,
    journals,
    journalFor,
    connections: () => verifiedConnections(getPreference(VAULT_CONNECTIONS_KEY)),
    disconnectedBindings: () => bindingControls.getDisconnectedBindings(getDb()),
    recordActivity,
  })
  const control = {
    ...context,
    preferences,
    session,
    markers,
    health,
    history,
    setups,
    journals,
    journalFor,
    coordinator,
    gate,
    recordActivity,
    removeRecoveryArtifact,
  }
  const bindings = createSyncBindings(control)
  const { backUpVault } = registerWeeklyBackup(context)
  const runs = createRunExecution({
    ...control,
    connect,
    bindings,
    spoolDir: recoveryFolder,
    followRun: createRunFollower({ ...context, bindings }),
    backUpVault,
  })
  const connection = createConnectionControl({
    ...control,
    keystore: desktop.keystore,
    listJournals: journals.list,
    startRun: runs.startRun,
    bindVaultSafely: bindings.bindVaultSafely,
    recordActivity: (setup, status) => recordActivity(setup, setup.runId ?? setup.id, status, 'provisional'),
    async buildInspectionInput(endpoint, credentials) {
      // Throws when the other engine owns the folder, before the user reviews what could never run.
      await sharedBindingLease.runExclusive({ ...endpoint, localVaultPath: endpoint.localPath }, () => {})
      return {
        ...endpoint,
        fs: createRootFileAccess(endpoint.localPath),
        db: getDb(),
        vaultKey: credentials.vaultKey,
        transport: connect(credentials, endpoint.remoteVaultId),
        connections: bindings.connections(),
        syncToggles: await SyncSettingsStore.loadTypeToggles(preferences),
        excludedFolders: await SyncSettingsStore.loadExcludedFolders(preferences),
      }
    },
  })

  const serviceOrigin = syncServiceOrigin()
  channels.handle('sync-get-service-origin', () => serviceOrigin)
  const sessionCheck = { schema: syncSaveSessionSchema, refusal: { ok: false, error: 'invalid input' } }
  handleChecked(channels, 'sync-save-session', sessionCheck, async (_page, given) => {
    try {
      await session.save(given)
      return { ok: true }
    } catch (error) {
      return { ok: false, error: errorText(error) || 'failed to save session' }
    }
  })
  channels.handle('sync-load-session', session.load)
  channels.handle('sync-has-session', session.isStored)
  channels.handle('sync-clear-session', createSignOut({ ...control, bindings, connection }))

  channels.handle('sync-get-type-toggles', () => SyncSettingsStore.loadTypeToggles(preferences))
  channels.handle('sync-set-type-toggles', (_page, toggles) => SyncSettingsStore.saveTypeToggles(preferences, toggles))
  channels.handle('sync-get-excluded-folders', () => SyncSettingsStore.loadExcludedFolders(preferences))
  channels.handle('sync-set-excluded-folders', (_page, folders) =>
    SyncSettingsStore.saveExcludedFolders(preferences, folders),
  )
  channels.handle('sync-get-blob-id', async (_page, path) => {
    const binding = (await gate.verifyRecoveryEvidence()) && (await bindings.currentBinding())
    return binding ? SyncBlobIdLookup.getBlobId(getDb(), path, context.getVaultPath()!, binding.remoteVaultId) : null
  })

  const invalidRun = { ok: false, code: 'invalid_input', message: 'Sync could not start. Please try again.' } as const
  handleChecked(channels, 'sync-start-run', { schema: syncRunStartSchema, refusal: invalidRun }, (_page, request) =>
    runs.startRun(request),
  )
  handleChecked(
    channels,
    'sync-now',
    { schema: syncRunStartSchema, refusal: { ok: false, error: invalidRun.message } },
    (_page, request) => runs.syncNow(request),
  )
  handleChecked(
    channels,
    'sync-get-run-status',
    { schema: syncRunStatusSchema.default({}), refusal: null },
    (_page, { runId }) => coordinator.status(runId),
  )
  const noRun = { ok: false, code: 'run_not_found', message: 'That sync run is no longer available.' } as const
  handleChecked(channels, 'sync-cancel-run', { schema: syncRunIdSchema, refusal: noRun }, (_page, { runId }) =>
    coordinator.cancel(runId),
  )

  registerBindingChannels({ ...control, bindings })
  registerDecisionChannels({ ...control, bindings })
  registerConnectionChannels(channels, connection, gate, coordinator)
  registerDeletionChannels({ ...control, bindings, cleanupLocalState: createLocalCleanup(control) })
  channels.handle('sync-list-recovery-reviews', gate.listRecoveryReviews)
  channels.handle('sync-keep-what-is-there', async (_page, runId) => {
    try {
      return { ok: true, ...(await gate.keepWhatIsThere(String(runId))) }
    } catch (error) {
      return { ok: false, error: errorText(error) }
    }
  })
}
