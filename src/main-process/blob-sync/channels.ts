import { errorText } from '#shared/result.ts'
import { SyncSettingsStore } from '#shared/sync/index.ts'
import {
  configureSyncClientIdentity,
  destructiveFailure,
  isActiveRunState,
  sharedBindingLease,
} from '#shared/sync/service/index.ts'
import { handleChecked } from '../channels/index.ts'
import type { Context } from '../start/context.ts'
import { createAccountDeletion } from './account-deletion.ts'
import { createAccountSession } from './account-session.ts'
import { deleteAccountSchema, syncRunIdSchema, syncRunStatusSchema, syncSaveSessionSchema } from './input-schemas.ts'
import { createSyncActivityHistory } from './control/activity-history.ts'
import { registerBindingChannels } from './control/binding-channels.ts'
import { summarizeSyncError, syncErrorMessage } from './control/error-messages.ts'
import { createSyncHealthEvidence } from './control/health-evidence.ts'
import { createRunMarkerStore } from './control/run-markers.ts'
import { createSyncBindings } from './control/sync-bindings.ts'
import { createSyncRunCoordinator } from './run-coordinator.ts'
import type { SyncProjections } from '../sync-host/projections/index.ts'
import { registerWeeklyBackup } from './weekly-backup.ts'
import { syncServiceOrigin } from './service-origin.ts'
import { parseVaultConnections, VAULT_CONNECTIONS_KEY } from './vault-connections.ts'

const UNAVAILABLE = 'Sync is unavailable in this build.'
const NO_VAULT = { ok: false, error: 'That vault is no longer connected.' } as const
const NOT_CONNECTED = { ok: false, error: 'vault_not_connected' } as const

type Given = Pick<Context, 'channels' | 'desktop' | 'getDb' | 'index' | 'pages' | 'getMainPage' | 'getVaultPath'> &
  Pick<SyncProjections, 'isVaultConnected'>

/** What holds for one account's vaults and must not reach the next account. */
const ACCOUNT_PREFERENCES = [
  VAULT_CONNECTIONS_KEY,
  'sync.paused_bindings',
  'sync.disconnected_bindings',
  'sync.disconnect_journal',
  'sync.last_connection_completion',
]

/**
 * The signed-in account, its deletion, and the settings of sync. The blob engine is not there yet: its runs and
 * connections answer that it is switched off.
 */
export function registerSyncService(context: Given, version: string): void {
  const { channels, desktop, getDb, index, pages } = context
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
  const coordinator = createSyncRunCoordinator({
    bindingCoordinator: sharedBindingLease,
    errorForException: syncErrorMessage,
    onChanged: (run) => {
      const persist = (what: string, work: Promise<void>) =>
        work.catch((error) =>
          console.error(`[sync] failed to persist ${what}`, summarizeSyncError(error, 'persistence_failed')),
        )
      void persist('run recovery marker', markers.record(run))
      void persist('health evidence', health.record(run))
      void persist('activity history', history.recordTerminal(run))
      pages.broadcast('sync:run-state', run)
    },
  })
  const gate = {
    verifyRecoveryEvidence: async () =>
      !markers.hasUnverifiedMarkerEvidence() &&
      parseVaultConnections(getPreference(VAULT_CONNECTIONS_KEY)).state !== 'unverified',
  }
  const bindings = createSyncBindings({ ...context, preferences, coordinator, gate })
  async function signOut(): Promise<void> {
    for (const key of ACCOUNT_PREFERENCES) if (getPreference(key)) await setPreference(key, '')
    await session.clear()
  }
  const deletion = createAccountDeletion({ coordinator, preferences, session, signOut })

  const serviceOrigin = syncServiceOrigin()
  channels.handle('sync-get-service-origin', () => serviceOrigin)
  registerWeeklyBackup(context)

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
  channels.handle('sync-clear-session', async () => {
    if (coordinator.exclusiveLeaseStatus())
      return { ok: false, error: 'Finish the pending account or cloud-vault deletion before signing out.' }
    const run = coordinator.status()
    if (run && isActiveRunState(run.state)) {
      coordinator.cancel(run.runId)
      await coordinator.waitForTerminal(run.runId)
    }
    await signOut()
    return { ok: true }
  })

  channels.handle('sync-get-type-toggles', () => SyncSettingsStore.loadTypeToggles(preferences))
  channels.handle('sync-set-type-toggles', (_page, toggles) => SyncSettingsStore.saveTypeToggles(preferences, toggles))
  channels.handle('sync-get-excluded-folders', () => SyncSettingsStore.loadExcludedFolders(preferences))
  channels.handle('sync-set-excluded-folders', (_page, folders) =>
    SyncSettingsStore.saveExcludedFolders(preferences, folders),
  )
  registerBindingChannels({ ...context, bindings, coordinator, gate, health, history })

  channels.handle('sync-start-run', () => ({ ok: false, code: 'sync_disabled', message: UNAVAILABLE }))
  channels.handle('sync-now', () => ({ ok: false, error: UNAVAILABLE }))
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

  channels.handle('sync-preview-connection', () => ({ ok: false, error: UNAVAILABLE }))
  channels.handle('sync-confirm-connection', () => ({ ok: false, error: UNAVAILABLE }))
  channels.handle('sync-recover-connection', () => ({ ok: false, error: UNAVAILABLE }))
  channels.handle('sync-cancel-connection', () => ({ ok: true }))
  channels.handle('sync-get-connection-status', () => ({ ok: true, status: null }))
  channels.handle('sync-acknowledge-connection', () => ({
    ok: false,
    error: 'This connection completion is no longer current.',
  }))

  channels.handle('sync-list-deletion-decisions', () => NOT_CONNECTED)
  channels.handle('sync-resolve-deletion-decision', () => NOT_CONNECTED)
  channels.handle('sync-list-conflicts', () => NO_VAULT)
  channels.handle('sync-get-conflict-detail', () => NO_VAULT)
  channels.handle('sync-resolve-conflict', () => NO_VAULT)
  channels.handle('sync-list-recovery-reviews', () => [])
  channels.handle('sync-keep-what-is-there', () => ({ ok: false, error: UNAVAILABLE }))
  channels.handle('sync-get-blob-id', () => null)

  channels.handle('sync-delete-remote-vault', () =>
    destructiveFailure('remote_vault_delete', 'operation_busy', UNAVAILABLE),
  )
  handleChecked(
    channels,
    'sync-delete-account',
    {
      schema: deleteAccountSchema,
      refusal: destructiveFailure('account_delete', 'scope_mismatch', 'The account deletion request was invalid.'),
    },
    (_page, { expectedUserId }) => deletion.execute({ kind: 'account_delete', expectedUserId }),
  )
  channels.handle('sync-get-destructive-action-status', deletion.reconcile)
}
