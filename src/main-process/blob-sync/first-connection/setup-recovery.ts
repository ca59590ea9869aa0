import type { BindingEndpoint } from '#shared/sync/service/index.ts'
import { bindingFingerprint } from '../binding-identity.ts'
import type { RecoveryEntry, RecoveryGate, SelectiveRecoveryJournal } from '../changes/index.ts'
import type { ConnectionSetupStore } from './setup-store.ts'
import type { ConnectionSetupRecord } from './types.ts'

type RecoveryActivity = 'prepared' | 'cleared' | 'required'

/** What interrupted runs have left, and how it is put in order. */
export interface SetupRecoveryPorts {
  setups: ConnectionSetupStore
  gate: Pick<RecoveryGate, 'collectKnownBindings'>
  markers: {
    hasUnverifiedMarkerEvidence(): boolean
    interruptedMarker(): RecoveryEntry | null
    clearPrerequisite(runId: string): Promise<void>
  }
  listJournals(): Promise<RecoveryEntry[]>
  journalFor(binding: BindingEndpoint): Pick<SelectiveRecoveryJournal, 'recover' | 'finalizeCompletedRun'>
  recordActivity(setup: ConnectionSetupRecord, status: RecoveryActivity): void
}

export type SetupRecoveryResult = { ok: true } | { ok: false; code: 'recovery_required'; error: string }

/** The message says what could not be verified. */
class SetupEvidenceError extends Error {}

function requireEvidence(holds: unknown, message: string): asserts holds {
  if (!holds) throw new SetupEvidenceError(message)
}

/** Reports a failure of one step in the step's own words. */
const step = <Result>(message: string, work: () => Promise<Result>): Promise<Result> =>
  work().catch((cause: unknown) => {
    throw cause instanceof SetupEvidenceError ? cause : new SetupEvidenceError(message, { cause })
  })

async function listSetupJournals(
  { gate, listJournals }: SetupRecoveryPorts,
  setup: ConnectionSetupRecord,
): Promise<RecoveryEntry[]> {
  const [bindings, journals] = await step(
    'The initial sync recovery evidence could not be verified. Yorv preserved the setup for review.',
    () => Promise.all([gate.collectKnownBindings(), listJournals()]),
  )
  requireEvidence(
    journals.every((journal) => bindings.has(journal.bindingFingerprint)),
    'Another selective recovery journal has no verified binding. Yorv preserved all setup evidence for review.',
  )
  const fingerprint = bindingFingerprint(setup)
  return journals.filter(
    (journal) =>
      journal.bindingFingerprint === fingerprint &&
      journal.endpointKind === 'provisional' &&
      journal.setupId === setup.id,
  )
}

/** Settles a setup without a journal. Its run has changed nothing, since the journal is written first. */
async function settleWithoutJournal(
  { setups, markers }: SetupRecoveryPorts,
  { id, runId, ...setup }: ConnectionSetupRecord & { runId: string },
  marker: RecoveryEntry | null,
): Promise<void> {
  const isOwnMarker = marker?.setupId === id
  if (setup.selectiveRecoveryCompletedRunId === runId && !isOwnMarker) return
  const hasChangedNothing =
    setup.selectiveRecoveryGateRunId === runId && setup.selectiveRecoveryGateState === 'binding_only'
  requireEvidence(
    hasChangedNothing,
    'The initial sync recovery journal is missing or legacy. Yorv preserved the setup for review.',
  )
  requireEvidence(
    !marker || (isOwnMarker && marker.runId === runId),
    'A different interrupted sync marker is present. Yorv preserved both recovery records for review.',
  )
  await step(
    'The no-mutation recovery proof could not be finalized. Yorv preserved the setup for review.',
    async () => {
      if (marker) await markers.clearPrerequisite(runId)
      await setups.recordSelectiveRecoveryCompleted(id, runId)
    },
  )
}

async function settleJournal(ports: SetupRecoveryPorts, setup: ConnectionSetupRecord, runId: string): Promise<void> {
  const { setups, markers, journalFor, recordActivity } = ports
  await step('Initial sync recovery could not finish safely. Yorv preserved the setup and evidence.', async () => {
    const journal = journalFor(setup)
    requireEvidence(
      (await journal.recover(runId)) === 'recovered',
      'A sync-owned path changed after interruption. Review recovery before discarding this setup.',
    )
    if (markers.interruptedMarker()?.runId === runId) await markers.clearPrerequisite(runId)
    await setups.recordSelectiveRecoveryCompleted(setup.id, runId)
    await journal.finalizeCompletedRun(runId)
    recordActivity(setup, 'cleared')
  })
}

async function settle(ports: SetupRecoveryPorts, setup: ConnectionSetupRecord): Promise<void> {
  const { setups, markers } = ports
  requireEvidence(
    !markers.hasUnverifiedMarkerEvidence(),
    'The interrupted sync marker could not be verified. Yorv preserved the setup and recovery evidence.',
  )
  const journals = await listSetupJournals(ports, setup)
  const marker = markers.interruptedMarker()
  const own = marker?.setupId === setup.id ? marker : null
  requireEvidence(
    !own || (own.endpointKind === 'provisional' && own.bindingFingerprint === bindingFingerprint(setup)),
    'The interrupted initial sync identity could not be verified. Yorv preserved the setup and recovery evidence.',
  )

  let { runId } = setup
  if (!runId) {
    if (journals.length === 0 && !own) return
    requireEvidence(
      own && journals.some((journal) => journal.runId === own.runId),
      'The initial sync recovery journal is missing an exact run binding. Yorv preserved the setup for review.',
    )
    runId = own.runId
    await step('The initial sync recovery run could not be bound safely. Yorv preserved the setup and evidence.', () =>
      setups.adoptRecoveryRun(setup.id, own.runId),
    )
  }
  if (journals.length === 0) return settleWithoutJournal(ports, { ...setup, runId }, marker)
  requireEvidence(
    journals.some((journal) => journal.runId === runId),
    'The initial sync recovery journal is missing or legacy. Yorv preserved the setup for review.',
  )
  requireEvidence(
    journals.length === 1,
    'Multiple initial sync recovery identities were found. Yorv preserved all evidence for review.',
  )
  requireEvidence(
    !own || own.runId === runId,
    'The initial sync marker and setup identify different runs. Yorv preserved all evidence for review.',
  )
  await settleJournal(ports, setup, runId)
}

/** Puts in order what the setup's first run left, so that the setup may be reviewed again, resumed or discarded. */
export async function reconcileSetupRecovery(
  ports: SetupRecoveryPorts,
  setup: ConnectionSetupRecord,
): Promise<SetupRecoveryResult> {
  try {
    await settle(ports, setup)
    return { ok: true }
  } catch (error) {
    if (!(error instanceof SetupEvidenceError)) throw error
    return { ok: false, code: 'recovery_required', error: error.message }
  }
}
