import type { BindingEndpoint } from '#shared/sync/service/index.ts'
import type { RecoveryGate, SelectiveRecoveryJournal, SelectiveRecoveryStore } from '../changes/index.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import { bindingFingerprint } from '../binding-identity.ts'
import { VAULT_CONNECTIONS_KEY } from '../vault-connections.ts'
import type { SyncPreferences } from './preferences.ts'
import type { RunMarkerStore } from './run-markers.ts'
import { verifiedConnections } from './vault-connection-registry.ts'

export function createRecoveryGate({
  preferences,
  coordinator,
  markers,
  journals,
  journalFor,
}: {
  preferences: SyncPreferences
  coordinator: SyncRunCoordinator
  markers: RunMarkerStore
  journals: SelectiveRecoveryStore
  journalFor(binding: BindingEndpoint): SelectiveRecoveryJournal
}): RecoveryGate {
  const collectKnownBindings = async () =>
    new Map(
      [...verifiedConnections(preferences.getPreference(VAULT_CONNECTIONS_KEY))].map(([localPath, remoteVaultId]) => [
        bindingFingerprint({ localPath, remoteVaultId }),
        { localPath, remoteVaultId },
      ]),
    )
  async function reconcileSelectiveRecoveryJournals() {
    const known = await collectKnownBindings()
    for (const entry of await journals.list()) {
      if (coordinator.status()?.runId === entry.runId) continue
      const journal = journalFor(known.get(entry.bindingFingerprint)!)
      if ((await journal.recover(entry.runId)) !== 'recovered') throw new Error('selective_recovery_requires_review')
      if (markers.interruptedMarker()?.runId === entry.runId) await markers.clearPrerequisite(entry.runId)
      await journal.finalizeCompletedRun(entry.runId)
    }
  }
  return {
    verifyRecoveryEvidence: () =>
      reconcileSelectiveRecoveryJournals().then(
        () => true,
        (error) => (console.error(error), false),
      ),
    reconcileSelectiveRecoveryJournals,
    hasUnverifiedSyncEvidence: async () => false,
    hasOrphanRecoveryJournal: async () => false,
    collectKnownBindings,
    checkProvisionalRecoveryIdentity: async () => {},
    finalizeRecoveredRun: async () => {},
    listRecoveryReviews: async () => [],
    keepWhatIsThere: async () => ({ folder: null }),
  }
}
