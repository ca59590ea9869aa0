import { existsSync } from 'node:fs'
import {
  type BindingEndpoint,
  isActiveRunState,
  type RecoveryReview,
  type SyncRunConnection,
} from '#shared/sync/service/index.ts'
import { bindingFingerprint, SyncSelectiveRecoveryRequiredError } from '../binding-identity.ts'
import { summarizeSyncError } from '../control/error-messages.ts'
import type { ConnectionSetupStore } from '../first-connection/index.ts'
import type { SyncRunCoordinator } from '../run-coordinator.ts'
import type { SelectiveRecoveryStore } from './recovery-store.ts'
import type { RecoveryEntry, RecoveryGate, SelectiveRecoveryJournal } from './types.ts'

export interface RecoveryGatePorts {
  markers: {
    hasUnverifiedMarkerEvidence(): boolean
    interruptedMarker(): RecoveryEntry | null
    clearPrerequisite(runId: string): Promise<void>
  }
  setups: Pick<
    ConnectionSetupStore,
    'inspectEvidence' | 'load' | 'adoptRecoveryRun' | 'recordSelectiveRecoveryCompleted'
  >
  coordinator: Pick<SyncRunCoordinator, 'status'>
  journals: Pick<SelectiveRecoveryStore, 'list' | 'load' | 'remove'>
  journalFor(binding: BindingEndpoint): SelectiveRecoveryJournal
  /** Folder to cloud vault; throws when they can't be trusted. */
  connections(): Iterable<[localPath: string, remoteVaultId: string]>
  disconnectedBindings(): Promise<BindingEndpoint[]>
  recordActivity(
    binding: BindingEndpoint,
    runId: string,
    status: 'cleared' | 'required',
    endpointKind: SyncRunConnection['kind'],
  ): void
}

function requireEvidence(holds: unknown, reason: string): asserts holds {
  if (!holds) throw new SyncSelectiveRecoveryRequiredError(reason)
}

/** Nothing of sync may change before what interrupted runs left is settled. What can't be trusted is left as it is. */
export function createRecoveryGate(ports: RecoveryGatePorts): RecoveryGate {
  const { markers, setups, coordinator, journals, journalFor, recordActivity } = ports
  let reconciling: Promise<boolean> | null = null

  async function hasUnverifiedSyncEvidence(): Promise<boolean> {
    try {
      ports.connections()
      return markers.hasUnverifiedMarkerEvidence() || (await setups.inspectEvidence()).state === 'unverified'
    } catch {
      return true
    }
  }

  async function collectKnownBindings(): Promise<Map<string, BindingEndpoint>> {
    const connected = Array.from(ports.connections(), ([localPath, remoteVaultId]) => ({ localPath, remoteVaultId }))
    const { state, setup } = await setups.inspectEvidence()
    requireEvidence(state !== 'unverified', 'connection_setup_evidence_unverified')
    const bindings: BindingEndpoint[] = [...connected, ...(await ports.disconnectedBindings())]
    if (setup) bindings.push({ localPath: setup.localPath, remoteVaultId: setup.remoteVaultId })
    return new Map(bindings.map((binding) => [bindingFingerprint(binding), binding]))
  }

  async function checkProvisionalRecoveryIdentity({ endpointKind, setupId, runId }: RecoveryEntry): Promise<void> {
    if (endpointKind === 'active') return
    const setup = await setups.load()
    requireEvidence(setup?.id === setupId, 'provisional_recovery_setup_identity_mismatch')
    if (setup!.runId === undefined) await setups.adoptRecoveryRun(setup!.id, runId)
    else requireEvidence(setup!.runId === runId, 'provisional_recovery_run_identity_mismatch')
  }

  async function recordSetupRecovered({ endpointKind, setupId, runId }: RecoveryEntry): Promise<void> {
    if (endpointKind === 'active') return
    const setup = await setups.load()
    requireEvidence(setup?.id === setupId && setup!.runId === runId, 'provisional_recovery_setup_identity_mismatch')
    await setups.recordSelectiveRecoveryCompleted(setup!.id, runId)
  }

  async function finalizeRecoveredRun(binding: BindingEndpoint, entry: RecoveryEntry): Promise<void> {
    await recordSetupRecovered(entry)
    await journalFor(binding).finalizeCompletedRun(entry.runId)
  }

  const isSameRun = (one: RecoveryEntry, other: RecoveryEntry) =>
    one.bindingFingerprint === other.bindingFingerprint &&
    one.endpointKind === other.endpointKind &&
    one.setupId === other.setupId

  /** A run that is at work looks after its own files. */
  function isLive(entry: RecoveryEntry): boolean {
    const run = coordinator.status()
    if (run?.runId !== entry.runId || !isActiveRunState(run.state)) return false
    const { kind, setupId } = { setupId: undefined, ...run.connection }
    const live = { runId: run.runId, bindingFingerprint: bindingFingerprint(run), endpointKind: kind, setupId }
    requireEvidence(isSameRun(live, entry), 'selective_recovery_active_run_identity_mismatch')
    return true
  }

  async function clearMarker(runId: string): Promise<void> {
    if (markers.interruptedMarker()?.runId === runId) await markers.clearPrerequisite(runId)
  }

  /** Removes what is noted of a run that has left nothing to undo. */
  async function forget(entry: RecoveryEntry): Promise<void> {
    if ((await setups.load())?.runId === entry.runId) await recordSetupRecovered(entry)
    await clearMarker(entry.runId)
    await journals.remove(entry.bindingFingerprint, entry.runId)
  }

  async function settle(entry: RecoveryEntry, binding: BindingEndpoint | undefined): Promise<void> {
    const marker = markers.interruptedMarker()
    if (binding && marker?.runId === entry.runId) {
      requireEvidence(isSameRun(marker, entry), 'selective_recovery_marker_identity_mismatch')
      await checkProvisionalRecoveryIdentity(entry)
    }
    if (isLive(entry)) return
    if (!binding || !existsSync(binding.localPath)) {
      // All that the run began to change was finished, so its folder isn't needed.
      requireEvidence((await pathsUnderReview(entry)).length === 0, 'selective_recovery_binding_unknown')
      return forget(entry)
    }
    const outcome = await journalFor(binding).recover(entry.runId)
    // The run has ended since the journals were listed.
    if (outcome === 'none') return
    const isRecovered = outcome === 'recovered'
    recordActivity(binding, entry.runId, isRecovered ? 'cleared' : 'required', entry.endpointKind)
    requireEvidence(isRecovered, 'selective_recovery_requires_review')
    await clearMarker(entry.runId)
    await finalizeRecoveredRun(binding, entry)
  }

  async function reconcileSelectiveRecoveryJournals(): Promise<void> {
    requireEvidence(!(await hasUnverifiedSyncEvidence()), 'sync_recovery_evidence_unverified')
    const entries = await journals.list()
    if (entries.length > 0) {
      const known = await collectKnownBindings()
      for (const entry of entries) await settle(entry, known.get(entry.bindingFingerprint))
    }
    // A journal is on the disk before its marker, and goes after it: this run was settled, and the index has forgotten
    // that in a power cut.
    const marker = markers.interruptedMarker()
    if (marker && !entries.some(({ runId }) => runId === marker.runId)) await forget(marker)
  }

  /** Returns the paths of the run's changes that wait for the user. */
  async function pathsUnderReview({ bindingFingerprint: fingerprint, runId }: RecoveryEntry): Promise<string[]> {
    const run = await journals.load(fingerprint, runId)
    return Object.values(run?.operations ?? {})
      .filter(({ phase }) => phase !== 'retired')
      .map(({ mutation }) => (mutation.kind === 'rename' ? mutation.newPath : mutation.path))
  }

  return {
    hasUnverifiedSyncEvidence,
    collectKnownBindings,
    checkProvisionalRecoveryIdentity,
    finalizeRecoveredRun,
    reconcileSelectiveRecoveryJournals,

    verifyRecoveryEvidence() {
      reconciling ??= reconcileSelectiveRecoveryJournals()
        .then(
          () => true,
          (error: unknown) => {
            console.error('[sync] recovery evidence could not be verified', summarizeSyncError(error))
            return false
          },
        )
        .finally(() => {
          reconciling = null
        })
      return reconciling
    },

    async hasOrphanRecoveryJournal() {
      try {
        const entries = await journals.list()
        if (entries.length === 0) return false
        const known = await collectKnownBindings()
        return entries.some((entry) => !known.has(entry.bindingFingerprint))
      } catch {
        return true
      }
    },

    async listRecoveryReviews() {
      await reconciling
      const reviews: RecoveryReview[] = []
      const entries = await journals.list()
      const known = entries.length > 0 ? await collectKnownBindings() : new Map<string, BindingEndpoint>()
      for (const entry of entries) {
        const binding = known.get(entry.bindingFingerprint)
        if (!binding || isLive(entry)) continue
        try {
          await settle(entry, binding)
        } catch {
          const paths = await pathsUnderReview(entry)
          if (paths.length > 0) reviews.push({ ...binding, runId: entry.runId, paths })
        }
      }
      return reviews
    },

    async keepWhatIsThere(runId) {
      const entry = (await journals.list()).find((journal) => journal.runId === runId)
      if (!entry) return { folder: null }
      const binding = (await collectKnownBindings()).get(entry.bindingFingerprint)
      requireEvidence(binding && !isLive(entry), 'selective_recovery_binding_unknown')
      if (!existsSync(binding.localPath)) {
        // The folder was deleted, and all that the run could have left with it.
        await forget(entry)
        return { folder: null }
      }
      const kept = await journalFor(binding).keepWhatIsThere(runId)
      await settle(entry, binding)
      return kept
    },
  }
}
