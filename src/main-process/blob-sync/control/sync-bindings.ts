import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { errorText } from '#shared/result.ts'
import {
  isActiveRunState,
  sharedBindingLease,
  type BindingControlResult,
  type BindingControlsState,
  type BindingEndpoint,
  type BindingRefusal,
  type BindVaultResult,
  type SyncRunSnapshot,
} from '#shared/sync/service/index.ts'
import type { RecoveryGate } from '../changes/index.ts'
import type { Context } from '../context.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import { findConnection, realFolder, VAULT_CONNECTIONS_KEY } from '../vault-connections.ts'
import { bindingControls } from './binding-controls.ts'
import { assertConnectedFolder } from './connected-folder.ts'
import { summarizeSyncError } from './error-messages.ts'
import type { SyncPreferences } from './preferences.ts'
import { vaultConnectionRegistry, vaultSyncMarker, verifiedConnections } from './vault-connection-registry.ts'

interface Given extends Pick<Context, 'getDb' | 'getVaultPath'> {
  preferences: SyncPreferences
  coordinator: SyncRunCoordinator
  gate: Pick<RecoveryGate, 'verifyRecoveryEvidence'>
}

const DISCONNECT_FAILURES: Record<BindingRefusal['code'], string> = {
  recovery_required: 'Sync binding evidence could not be verified. Yorv preserved it for review.',
  marker_removal_failed: 'Could not remove the local sync marker. The vault is still connected.',
  binding_not_found: 'That vault binding no longer exists.',
  persistence_failed: 'Could not save the disconnected state. The vault is still connected.',
  endpoint_busy: 'Could not save the disconnected state. The vault is still connected.',
}

const PAUSE_FAILURES: typeof DISCONNECT_FAILURES = {
  ...DISCONNECT_FAILURES,
  recovery_required: 'Sync binding evidence could not be verified. Yorv preserved the binding controls.',
  persistence_failed: 'Could not save the paused state. Sync settings were not changed.',
}

export type SyncBindings = ReturnType<typeof createSyncBindings>

/** The folders that are bound to a cloud vault, and the only ways to change that. */
export function createSyncBindings({ getDb, getVaultPath, preferences, coordinator, gate }: Given) {
  const connections = () => verifiedConnections(preferences.getPreference(VAULT_CONNECTIONS_KEY))

  const findBinding = async (path: string): Promise<BindingEndpoint | null> => findConnection(connections(), path)

  function activeRun(): SyncRunSnapshot | null {
    const run = coordinator.status()
    return run && isActiveRunState(run.state) ? run : null
  }

  async function stopRunForBinding({
    localPath,
    remoteVaultId,
  }: BindingEndpoint): Promise<{ ok: true } | { ok: false; activeRun: SyncRunSnapshot }> {
    const run = activeRun()
    if (!run) return { ok: true }
    if (run.localPath !== localPath || run.remoteVaultId !== remoteVaultId) return { ok: false, activeRun: run }
    coordinator.cancel(run.runId)
    await coordinator.waitForTerminal(run.runId)
    return { ok: true }
  }

  async function readBindingControls(): Promise<BindingControlsState> {
    const pausedBindings = await bindingControls.getPausedBindings(getDb())
    // What interrupted runs have left is settled by the check itself, unless the user has to look at it.
    return { pausedBindings, isInterrupted: !activeRun() && !(await gate.verifyRecoveryEvidence()) }
  }

  return {
    /** Throws when the stored connections can't be trusted. */
    connections,
    findBinding,
    activeRun,
    readBindingControls,

    /** Returns the binding of the open vault. */
    async currentBinding(): Promise<BindingEndpoint | null> {
      const vault = getVaultPath()
      return vault ? findBinding(vault) : null
    },

    /** The binding, if the folder is still bound to that cloud vault. */
    async connectedBinding(localPath: string, remoteVaultId: string): Promise<BindingEndpoint | null> {
      const binding = await findBinding(localPath)
      return binding?.remoteVaultId === remoteVaultId ? binding : null
    },

    async disconnectBindingSafely(binding: BindingEndpoint): Promise<BindingControlResult> {
      const stopped = await stopRunForBinding(binding)
      if (!stopped.ok) {
        return {
          ok: false,
          code: 'endpoint_busy',
          message: 'Another vault is syncing. Wait for it to stop before disconnecting this vault.',
          activeRun: stopped.activeRun,
        }
      }
      if (!(await gate.verifyRecoveryEvidence())) {
        return {
          ok: false,
          code: 'recovery_required',
          message: 'Sync recovery evidence could not be verified. Review recovery before disconnecting.',
        }
      }
      const { localPath: localVaultPath, remoteVaultId } = binding
      const disconnect = () => bindingControls.disconnectBinding(getDb(), binding)
      // There is no lease for a folder that is gone, and nobody works in it.
      const result = existsSync(localVaultPath)
        ? await sharedBindingLease.runExclusive({ localVaultPath, remoteVaultId }, disconnect)
        : await disconnect()
      return result.ok
        ? { ok: true, controls: await readBindingControls() }
        : { ok: false, code: result.code, message: DISCONNECT_FAILURES[result.code] }
    },

    async setPaused(binding: BindingEndpoint, isPaused: boolean): Promise<BindingControlResult> {
      const db = getDb()
      const saved = await bindingControls.setPaused(db, binding, isPaused)
      if (!saved.ok) return { ok: false, code: saved.code, message: PAUSE_FAILURES[saved.code] }
      const stopped = isPaused ? await stopRunForBinding(binding) : { ok: true as const }
      if (!stopped.ok) {
        await bindingControls.setPaused(db, binding, false)
        return {
          ok: false,
          code: 'endpoint_busy',
          message: 'Another vault is syncing. Wait for it to stop before pausing this vault.',
          activeRun: stopped.activeRun,
        }
      }
      return { ok: true, controls: await readBindingControls() }
    },

    async bindVaultSafely(localPath: string, remoteVaultId: string): Promise<BindVaultResult> {
      const busy = (error: string) => ({ ok: false, error, code: 'endpoint_busy' }) as const
      if (!isAbsolute(localPath)) return { ok: false, error: 'invalid arguments' }
      if (coordinator.exclusiveLeaseStatus())
        return busy('Finish the pending account or cloud-vault deletion before changing vaults.')
      if (activeRun()) return busy('A sync run is active. Cancel it and wait for it to stop before changing vaults.')
      const real = realFolder(localPath)
      if (!real) return { ok: false, error: 'invalid arguments' }
      const bind = async (): Promise<BindVaultResult> => {
        const bound = await vaultConnectionRegistry.bindVault(getDb(), { localPath, remoteVaultId })
        if (!bound.ok) return bound
        await vaultSyncMarker.write(bound.canonicalPath, remoteVaultId).catch(() => {})
        // Otherwise the first run does it.
        await assertConnectedFolder(getDb(), { localPath: real, remoteVaultId }).catch(() => {})
        await bindingControls
          .clearExplicitDisconnect(getDb(), { localPath: bound.canonicalPath, remoteVaultId })
          .catch((error) =>
            console.error(
              '[sync] failed to clear an obsolete disconnect tombstone',
              summarizeSyncError(error, 'persistence_failed'),
            ),
          )
        return bound
      }
      // Throws if the other engine uses the folder.
      return sharedBindingLease
        .runExclusive({ localVaultPath: real, remoteVaultId }, bind)
        .catch((error) => ({ ok: false, error: errorText(error) }))
    },

    /** Binds the open vault again when it was moved, and forgets what its marker file says when that no longer holds. */
    async healMovedVault(): Promise<void> {
      const vault = getVaultPath()
      if (!vault || (await findBinding(vault))) return
      const remoteVaultId = await vaultSyncMarker.read(vault)
      if (!remoteVaultId) return
      const db = getDb()
      const binding = { localPath: realFolder(vault) ?? vault, remoteVaultId }
      if (await bindingControls.wasExplicitlyDisconnected(db, binding)) {
        await vaultSyncMarker
          .remove(vault)
          .catch((error) =>
            console.warn('[sync] could not remove stale marker for explicitly disconnected binding', error),
          )
        return
      }
      const healed = await vaultConnectionRegistry.rebindMovedVault(db, binding)
      if (healed.ok) console.log(`[sync] healed vault connection: ${healed.canonicalPath} -> ${remoteVaultId}`)
      else console.warn(`[sync] refused unsafe vault connection heal for ${vault}: ${healed.error}`)
    },
  }
}
