import { randomBytes, randomUUID } from 'node:crypto'
import { canonicalizeVaultPath } from '#shared/paths/index.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { ConnectionSetupStage, SetupReviewReason } from '#shared/sync/service/index.ts'
import { expectedTransferCounts, isCompletionCounts, isConvergenceEvidenceValid } from './convergence.ts'
import { summarizePreflight, usesAtomicUpload } from './preflight-summary.ts'
import {
  isAtomicUploadPlanValid,
  isSafeSetupPath,
  parseConnectionSetupRecord,
  PENDING_CONNECTION_SETUP_KEY,
} from './setup-record.ts'
import { openSetup, sealSetup, type SetupKeystore } from './setup-secrets.ts'
import type {
  AtomicUploadRecord,
  ConnectionSetupInput,
  ConnectionSetupRecord,
  FirstConnectExecution,
  PreflightPlan,
} from './types.ts'

export type SetupEvidence =
  | { state: 'empty' | 'unverified'; setup: null }
  | { state: 'verified'; setup: ConnectionSetupRecord }

interface Preferences {
  getPreference(key: string): string | null
  setPreference(key: string, value: string): Promise<void>
}

const SETUP_STAGE_TRANSITIONS: Record<ConnectionSetupStage, readonly ConnectionSetupStage[]> = {
  previewed: ['confirmed', 'review_required'],
  confirmed: ['snapshot_ready', 'run_started', 'recovery_required', 'review_required'],
  snapshot_ready: ['run_started', 'recovery_required', 'review_required'],
  run_started: ['activation_pending', 'recovery_required'],
  activation_pending: ['recovery_required'],
  recovery_required: ['confirmed', 'snapshot_ready', 'run_started'],
  review_required: [],
}

function check(holds: unknown, message: string): asserts holds {
  if (!holds) throw new Error(message)
}

const UNVERIFIED = 'connection setup recovery evidence is unverified'
const RUN_CHANGED = 'connection setup recovery run identity changed'

export type ConnectionSetupStore = ReturnType<typeof createConnectionSetupStore>

/**
 * Keeps the one first connection that may be under way, so that it survives a crash at any point. What can't be
 * trusted is neither changed nor cleared.
 */
export function createConnectionSetupStore(
  preferences: Preferences,
  keystore: SetupKeystore,
  { now = Date.now, newId = randomUUID }: { now?(): number; newId?(): string } = {},
) {
  /** Changes run one after the other, since each reads what the previous one has written. */
  const inTurn = createSerialQueue()

  /** Windows ask often how a setup is doing, and it lists every file that is uploaded. */
  let lastSaved: { text: string; setup: ConnectionSetupRecord } | null = null

  async function inspectEvidence(): Promise<SetupEvidence> {
    const stored = preferences.getPreference(PENDING_CONNECTION_SETUP_KEY)
    if (!stored) return { state: 'empty', setup: null }
    if (stored === lastSaved?.text) return { state: 'verified', setup: lastSaved.setup }
    try {
      const setup = parseConnectionSetupRecord(await openSetup(keystore, stored))
      if (setup) return { state: 'verified', setup }
    } catch {
      // The stored text isn't even JSON.
    }
    return { state: 'unverified', setup: null }
  }

  async function load(): Promise<ConnectionSetupRecord | null> {
    const { state, setup } = await inspectEvidence()
    check(state !== 'unverified', UNVERIFIED)
    return setup
  }

  async function require(id: string): Promise<ConnectionSetupRecord> {
    const setup = await load()
    check(setup?.id === id, 'connection setup not found')
    return setup
  }

  async function save(given: ConnectionSetupRecord): Promise<ConnectionSetupRecord> {
    // The clock may have been ahead.
    const updatedAt = Math.max(Date.now(), given.createdAt)
    const setup = parseConnectionSetupRecord({ ...given, updatedAt })
    check(setup, 'connection setup persistence is not durable')
    const text = sealSetup(keystore, setup)
    await preferences.setPreference(PENDING_CONNECTION_SETUP_KEY, text)
    check(
      preferences.getPreference(PENDING_CONNECTION_SETUP_KEY) === text,
      'connection setup persistence is not durable',
    )
    lastSaved = { text, setup }
    return setup
  }

  /** Returns the stored record unchanged when there is nothing to change. */
  const change = (id: string, edit: (setup: ConnectionSetupRecord) => Partial<ConnectionSetupRecord> | null) =>
    inTurn(async () => {
      const setup = await require(id)
      const changed = edit(setup)
      return changed ? save({ ...setup, ...changed }) : setup
    })

  function draft({ preflight, ...input }: ConnectionSetupInput & { preflight: PreflightPlan }): ConnectionSetupRecord {
    const { localPath, remoteVaultId, remoteVaultName } = input
    check(localPath && remoteVaultId && remoteVaultName, 'connection setup identity is incomplete')
    check(isSafeSetupPath(localPath), 'connection setup endpoint is unsafe')
    const createdAt = now()
    return {
      id: newId(),
      localPath: canonicalizeVaultPath(localPath),
      remoteVaultId,
      remoteVaultName,
      mode: input.mode,
      ...(input.createdDestination !== undefined && { createdDestination: input.createdDestination }),
      stage: 'previewed',
      preflight: summarizePreflight(preflight),
      createdAt,
      updatedAt: createdAt,
    }
  }

  return {
    inspectEvidence,
    load,
    require,
    draft,

    /** Stores a preview as confirmed, with the inspection that has just matched it. */
    confirmDraft: (setup: ConnectionSetupRecord, plan: PreflightPlan) =>
      inTurn(async () => {
        check(setup.stage === 'previewed', 'connection draft is not awaiting confirmation')
        check(plan.mergeAllowed, plan.blockedReason ?? 'connection setup is blocked')
        check(!(await load()), 'another connection setup requires attention')
        return save({ ...setup, stage: 'confirmed', preflight: summarizePreflight(plan) })
      }),

    markReviewRequired: (id: string, plan: PreflightPlan | null, reasons: readonly SetupReviewReason[]) =>
      change(id, ({ stage }) => {
        const mayDrift = ['previewed', 'confirmed', 'snapshot_ready', 'run_started'].includes(stage)
        check(mayDrift, `connection setup cannot become stale from ${stage}`)
        return {
          stage: 'review_required',
          ...(plan && { preflight: summarizePreflight(plan) }),
          // Staged for a plan that nobody approves any more; the service lets it expire.
          atomicInitialUpload: undefined,
          lastError: `review_required:${reasons.join(',')}`,
        }
      }),

    transition: (id: string, stage: ConnectionSetupStage, patch: Partial<ConnectionSetupRecord> = {}) =>
      change(id, (setup) => {
        check(
          SETUP_STAGE_TRANSITIONS[setup.stage].includes(stage),
          `invalid connection setup transition: ${setup.stage} -> ${stage}`,
        )
        if (stage === 'activation_pending') {
          const { completionCounts: counts, convergenceEvidence: evidence } = patch
          check(
            isCompletionCounts(counts) &&
              isConvergenceEvidenceValid(evidence) &&
              expectedTransferCounts(setup, counts, evidence),
            'activation requires verified first-connect convergence evidence',
          )
        }
        const isOtherRun = patch.runId !== undefined && patch.runId !== setup.runId
        return {
          ...(isOtherRun && {
            selectiveRecoveryGateRunId: undefined,
            selectiveRecoveryGateState: undefined,
            selectiveRecoveryCompletedRunId: undefined,
          }),
          // These fields belong only to the previous stage.
          completionCounts: undefined,
          convergenceEvidence: undefined,
          ...patch,
          stage,
        }
      }),

    /** Binding the same run again changes nothing. */
    bindRun: (id: string, runId: string) =>
      change(id, (setup) => {
        check(runId, 'connection setup run identity is missing')
        if (setup.stage === 'run_started') {
          check(setup.runId === runId, 'connection setup run identity changed')
          return null
        }
        const mayBind = setup.stage === 'confirmed' || setup.stage === 'snapshot_ready'
        check(mayBind, `connection setup cannot bind a run from ${setup.stage}`)
        return {
          stage: 'run_started',
          runId,
          selectiveRecoveryCompletedRunId: undefined,
          selectiveRecoveryGateRunId: runId,
          selectiveRecoveryGateState: 'binding_only',
        }
      }),

    /** From here on the run may change files of the vault. */
    recordSelectiveRecoveryPrerequisite: (id: string, runId: string) =>
      change(id, (setup) => {
        const isBound = setup.runId === runId && setup.selectiveRecoveryGateRunId === runId
        check(
          isBound && setup.selectiveRecoveryGateState === 'binding_only',
          'connection setup selective recovery prerequisite identity changed',
        )
        return { selectiveRecoveryGateState: 'prerequisite_complete' }
      }),

    adoptRecoveryRun: (id: string, runId: string) =>
      change(id, (setup) => {
        check(runId, 'connection setup recovery run identity is missing')
        if (setup.runId !== undefined) {
          check(setup.runId === runId, RUN_CHANGED)
          return null
        }
        const mayAdopt = setup.stage !== 'previewed' && setup.stage !== 'activation_pending'
        check(mayAdopt, `connection setup cannot adopt a recovery run from ${setup.stage}`)
        return { runId, selectiveRecoveryCompletedRunId: undefined }
      }),

    recordSelectiveRecoveryCompleted: (id: string, runId: string) =>
      change(id, (setup) => {
        check(runId && setup.runId === runId, RUN_CHANGED)
        return { selectiveRecoveryCompletedRunId: runId }
      }),

    /** Created once for each setup, so that the service recognizes the client after a restart. */
    async prepareFirstConnectExecution(id: string): Promise<FirstConnectExecution> {
      const { firstConnectExecution } = await change(id, ({ stage, preflight, firstConnectExecution: known }) => {
        check(preflight.risk !== 'upload_only', 'atomic initial upload owns its execution identity')
        const mayPrepare = stage !== 'previewed' && stage !== 'review_required'
        check(mayPrepare, `connection setup cannot prepare execution from ${stage}`)
        if (known) return null
        return {
          firstConnectExecution: {
            token: randomBytes(32).toString('hex'),
            expectedManifestCursor: preflight.manifestCursor,
            expectedManifestSnapshotDigest: preflight.manifestSnapshotDigest,
          },
        }
      })
      return firstConnectExecution!
    },

    recordAtomicInitialUpload: (id: string, upload: AtomicUploadRecord) =>
      change(id, ({ stage, preflight }) => {
        const isApproved = usesAtomicUpload(preflight) && preflight.mergeAllowed
        check(isApproved, 'atomic initial upload is not approved for this setup')
        const mayRecord = ['confirmed', 'snapshot_ready', 'run_started', 'recovery_required'].includes(stage)
        check(mayRecord, `connection setup cannot record atomic upload from ${stage}`)
        check(isAtomicUploadPlanValid(upload), 'atomic initial upload handle is invalid')
        return { atomicInitialUpload: upload }
      }),
    clearAtomicInitialUpload: (id: string) => change(id, () => ({ atomicInitialUpload: undefined })),

    recordActivationError: (id: string, message: string) =>
      change(id, ({ stage }) => {
        check(stage === 'activation_pending', `connection setup is not awaiting activation completion: ${stage}`)
        return { lastError: message }
      }),

    /** Clears nothing but the setup that was asked for. */
    clear: (id: string) =>
      inTurn(async () => {
        const setup = await load()
        check(!setup || setup.id === id, 'connection setup ID changed')
        await preferences.setPreference(PENDING_CONNECTION_SETUP_KEY, '')
        check(!preferences.getPreference(PENDING_CONNECTION_SETUP_KEY), 'connection setup cleanup is not durable')
      }),
  }
}
