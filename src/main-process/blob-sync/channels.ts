import { errorText } from '#shared/result.ts'
import { SyncSettingsStore } from '#shared/sync/index.ts'
import { destructiveFailure, emptyHealthReport } from '#shared/sync/service/index.ts'
import { handleChecked } from '../channels/index.ts'
import type { Context } from '../start/context.ts'
import {
  clearSession,
  loadSession,
  saveSession,
  sessionStorage,
  SYNC_SESSION_PREFERENCE,
} from '../sync-host/session-store.ts'
import { syncSaveSessionSchema } from './input-schemas.ts'
import { syncServiceOrigin } from './service-origin.ts'
import { parseVaultConnections, VAULT_CONNECTIONS_KEY } from './vault-connections.ts'

const DISABLED = { ok: false, error: 'sync_disabled' } as const
const UNAVAILABLE = 'Sync is unavailable in this build.'
const NOT_CONNECTED = { ok: false, error: 'vault_not_connected' } as const

type Given = Pick<Context, 'channels' | 'desktop' | 'index'>

/**
 * The sync service as far as it stands: the signed-in account and the settings of sync are kept; runs, connections and
 * deletions answer that sync is switched off.
 */
export function registerSyncService({ channels, desktop, index }: Given): void {
  const { getPreference, storePreference: setPreference } = index
  const preferences = { getPreference, setPreference }
  const storage = () => sessionStorage(desktop.keystore, preferences)

  const serviceOrigin = syncServiceOrigin()
  channels.handle('sync-get-service-origin', () => serviceOrigin)
  channels.handle('sync-back-up-vault', () => NOT_CONNECTED)

  const sessionCheck = { schema: syncSaveSessionSchema, refusal: { ok: false, error: 'invalid input' } }
  handleChecked(channels, 'sync-save-session', sessionCheck, async (_page, session) => {
    await desktop.keystore.ready
    try {
      await saveSession(storage(), session)
      return { ok: true }
    } catch (error) {
      return { ok: false, error: errorText(error) || 'failed to save session' }
    }
  })
  channels.handle('sync-load-session', async () => {
    // Asked before the keyring has answered, a signed-in user would count as signed out.
    if (getPreference(SYNC_SESSION_PREFERENCE)) await desktop.keystore.ready
    return loadSession(storage())
  })
  channels.handle('sync-has-session', () => Boolean(getPreference(SYNC_SESSION_PREFERENCE)))
  channels.handle('sync-clear-session', async () => {
    await clearSession(storage())
    return { ok: true }
  })

  channels.handle('sync-get-type-toggles', () => SyncSettingsStore.loadTypeToggles(preferences))
  channels.handle('sync-set-type-toggles', (_page, toggles) => SyncSettingsStore.saveTypeToggles(preferences, toggles))
  channels.handle('sync-get-excluded-folders', () => SyncSettingsStore.loadExcludedFolders(preferences))
  channels.handle('sync-set-excluded-folders', (_page, folders) =>
    SyncSettingsStore.saveExcludedFolders(preferences, folders),
  )
  channels.handle('sync-get-vault-connections', () => {
    const { connections } = parseVaultConnections(getPreference(VAULT_CONNECTIONS_KEY))
    // An empty answer would be taken for no connections at all.
    if (!connections) throw new Error('Stored sync vault connections could not be verified')
    return Object.fromEntries(connections)
  })

  channels.handle('sync-get-binding-controls', () => ({ pausedBindings: [], interruptedRun: null }))
  channels.handle('sync-get-health-evidence', () => emptyHealthReport(true))
  channels.handle('sync-list-activity-history', () => ({ available: true, entries: [], ignoredCorruptEntries: 0 }))
  channels.handle('sync-clear-activity-history', () => false)
  channels.handle('sync-set-quota-snapshot', () => false)
  channels.handle('sync-acknowledge-quota-notice', () => false)
  channels.handle('sync-set-binding-paused', () => DISABLED)
  channels.handle('sync-disconnect-binding', () => DISABLED)
  channels.handle('sync-bind-vault', () => DISABLED)
  channels.handle('sync-unbind-vault', () => DISABLED)

  channels.handle('sync-start-run', () => ({ ok: false, code: 'sync_disabled', message: UNAVAILABLE }))
  channels.handle('sync-now', () => ({ ok: false, error: UNAVAILABLE }))
  channels.handle('sync-get-run-status', () => null)
  channels.handle('sync-cancel-run', () => ({
    ok: false,
    code: 'run_not_found',
    message: 'That sync run is no longer available.',
  }))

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
  for (const channel of ['sync-list-conflicts', 'sync-get-conflict-detail', 'sync-resolve-conflict'] as const) {
    channels.handle(channel, () => ({ ok: false, error: 'That vault is no longer connected.' }))
  }
  channels.handle('sync-get-blob-id', () => null)

  channels.handle('sync-delete-remote-vault', () =>
    destructiveFailure('remote_vault_delete', 'operation_busy', UNAVAILABLE),
  )
  channels.handle('sync-delete-account', () =>
    destructiveFailure('account_delete', 'operation_busy', 'Account deletion is unavailable in this build.'),
  )
  channels.handle('sync-get-destructive-action-status', () => null)
}
