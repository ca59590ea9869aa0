import type { BindingEndpoint, DestructiveActionKind } from '#shared/sync/service/index.ts'
import { bindingFingerprint, SyncSelectiveRecoveryRequiredError } from '../binding-identity.ts'
import type { RecoveryEntry, RecoveryGate, SelectiveRecoveryJournal } from '../changes/index.ts'
import type { Context } from '../context.ts'
import type { ConnectionSetupStore } from '../first-connection/index.ts'
import type { SyncActivityHistory } from './activity-history.ts'
import { bindingControls } from './binding-controls.ts'
import type { RunMarkerStore } from './run-markers.ts'

interface Given extends Pick<Context, 'getDb'> {
  gate: Pick<RecoveryGate, 'verifyRecoveryEvidence' | 'collectKnownBindings'>
  history: SyncActivityHistory
  markers: RunMarkerStore
  setups: ConnectionSetupStore
  journals: { list(): Promise<RecoveryEntry[]>; clearAll(): Promise<void> }
  removeRecoveryArtifact(setup: BindingEndpoint & { id: string }): Promise<{ ok: boolean }>
  journalFor(binding: BindingEndpoint): Pick<SelectiveRecoveryJournal, 'clearOwnedArtifactsForAccount'>
}

interface CleanupRequest {
  kind: DestructiveActionKind
  affectedRemoteVaultIds: string[]
  remoteVaultId?: string
}

function requireClean(holds: unknown, reason: string): asserts holds {
  if (!holds) throw new SyncSelectiveRecoveryRequiredError(reason)
}

/**
 * Removes what sync has noted here of a cloud vault, or of all, before the service deletes it: nothing may later send
 * files to a vault that is gone. It can be repeated, and throws unless all of it is done.
 */
export const createLocalCleanup =
  ({ getDb, gate, history, markers, setups, journals, journalFor, removeRecoveryArtifact }: Given) =>
  async ({ kind, affectedRemoteVaultIds, remoteVaultId }: CleanupRequest): Promise<void> => {
    requireClean(await gate.verifyRecoveryEvidence(), 'sync_recovery_evidence_unverified')
    const db = getDb()
    const isAccount = kind === 'account_delete'
    if (isAccount) requireClean(await history.clearAll(), 'sync activity history cleanup failed')
    const disconnected = isAccount ? await bindingControls.getDisconnectedBindings(db) : []
    const affected = new Set([
      ...(remoteVaultId ? [remoteVaultId] : affectedRemoteVaultIds),
      ...disconnected.map((binding) => binding.remoteVaultId),
    ])

    const known = await gate.collectKnownBindings()
    const isConcerned = ({ bindingFingerprint: fingerprint }: RecoveryEntry) => {
      const binding = known.get(fingerprint)
      requireClean(binding, 'selective_recovery_binding_unknown')
      return isAccount || affected.has(binding.remoteVaultId)
    }
    for (const entry of (await journals.list()).filter(isConcerned))
      await journalFor(known.get(entry.bindingFingerprint)!).clearOwnedArtifactsForAccount(entry.runId)
    requireClean(!(await journals.list()).some(isConcerned), 'selective_recovery_cleanup_incomplete')

    if (isAccount) {
      await db.run('DELETE FROM sync_pull_operation_commits')
      await journals.clearAll()
    }
    for (const id of affected) {
      await db.run('DELETE FROM sync_pull_operation_commits WHERE vault_id = ?', [id])
      await bindingControls.cleanupRemoteMetadata(db, id)
    }
    // When an account is removed, its references are deleted together with its session.
    if (!isAccount) await bindingControls.forgetRemoteReferences(db, affected)

    const setup = await setups.load()
    if (!setup || !(isAccount || affected.has(setup.remoteVaultId))) return
    if (setup.recoveryArtifactPath)
      requireClean((await removeRecoveryArtifact(setup)).ok, 'sync recovery cleanup failed')
    await setups.clear(setup.id)
    const marker = markers.interruptedMarker()
    if (marker?.setupId === setup.id || marker?.bindingFingerprint === bindingFingerprint(setup))
      await markers.clearInterruptedRun(marker.runId)
  }
