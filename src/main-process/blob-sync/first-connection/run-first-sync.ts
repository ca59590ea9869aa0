import { TransportError, type ConvergenceEvidence, type PreflightSummary } from '#shared/sync/service/index.ts'
import type { CallbackDb } from '../../database/types.ts'
import { buildEligibilityReport } from '../ground/index.ts'
import type { SyncRunOptions, SyncRunResult } from '../run/types.ts'
import { AtomicInitialUpload } from './atomic-upload.ts'
import type { AtomicUploadOptions } from './atomic-upload-plan.ts'
import { buildAtomicConvergenceEvidence, buildConvergenceEvidence, countPendingSyncWork } from './convergence.ts'
import { askAtomicOutcome, runFencedInitialSync } from './fenced-initial-sync.ts'
import { inspectConnectionWithRetry } from './inspect-connection.ts'
import { usesAtomicUpload } from './preflight-summary.ts'
import type { SetupRunInput } from './setup-review.ts'
import type { ConnectionSetupStore } from './setup-store.ts'
import type { PreflightPlan } from './types.ts'
import type { AtomicUploadResult } from './verify-atomic-upload.ts'

export interface FirstSyncOptions {
  setups: ConnectionSetupStore
  setupId: string
  /** With the transport that the run uses: it holds the fence around the cloud vault. */
  input: SetupRunInput & { db: CallbackDb } & Pick<SyncRunOptions, 'onProgress'>
  /** Runs the engine on the folder, without syncing settings and captures. */
  runEngine(
    options: Pick<SyncRunOptions, 'skipStateSync' | 'skipPush' | 'firstConnectKeepBoth' | 'signal'>,
  ): Promise<SyncRunResult>
}

export type FirstSyncResult = SyncRunResult & { firstConnectConvergence: ConvergenceEvidence }

/** The result of a run whose upload was all there was to do. */
function describeUploadOnly(
  { localCount }: PreflightSummary,
  { uploaded }: AtomicUploadResult,
  { runId, endpoint }: SetupRunInput,
): SyncRunResult {
  const now = Date.now()
  return {
    pull: {
      downloaded: [],
      locallyDeleted: [],
      localDeletionPlans: [],
      renamed: [],
      quarantinedPaths: [],
      conflicts: [],
      remoteDuplicates: [],
      remoteDeletes: [],
      failed: [],
      stateUpserts: [],
      outdated: [],
      stateDeletes: [],
      liveRemotePaths: [],
      protectedHere: [],
    },
    push: { uploaded, deleted: [], failed: [], unchanged: 0, declinedDeletes: [] },
    effects: [],
    localFileChanges: [],
    debugSummary: {
      runId,
      vaultId: endpoint.remoteVaultId,
      trigger: 'manual',
      startedAt: now,
      completedAt: now,
      durationMs: 0,
      phases: [],
      effectCounts: {},
      filesBefore: localCount,
      filesAfter: localCount,
      skipped: [],
      errors: [],
      pushDecisions: [],
      resolutionDecisions: [],
    },
    conflictsResolved: [],
    autoMerged: [],
    deletionDecisions: { pendingCount: 0, resolutionRequestedCount: 0, converged: true, available: true },
    eligibility: buildEligibilityReport({
      localEligibleFileCount: localCount,
      localSkipped: [],
      incompleteSubtrees: [],
      remoteEligibleFileCount: localCount,
      remoteSkipped: [],
      deletionInferenceBlocked: [],
    }),
  }
}

/** The upload, and whether the run can still be canceled: not once the service has committed it. */
async function uploadAll(
  { setups, setupId, input }: FirstSyncOptions,
  approvedPreflight: PreflightSummary,
  approvedPlan: PreflightPlan | undefined,
): Promise<{ upload: AtomicUploadResult; signal: AbortSignal | undefined }> {
  const { signal, endpoint } = input
  let isReleased = false
  const optionsFor = async (): Promise<AtomicUploadOptions> => ({
    ...input,
    vaultId: endpoint.remoteVaultId,
    approvedPreflight,
    approvedPlan,
    persisted: (await setups.require(setupId)).atomicInitialUpload,
    async persist(record) {
      isReleased = record === null
      // A committed upload stays noted until the setup ends: a crash before that must find it again.
      if (record) await setups.recordAtomicInitialUpload(setupId, record)
    },
  })
  try {
    return { upload: await AtomicInitialUpload.execute(await optionsFor()), signal }
  } catch (error) {
    const options = await optionsFor()
    if (signal?.aborted && options.persisted && !isReleased) {
      const upload = await AtomicInitialUpload.abort({ ...options, signal: undefined })
      if (upload) return { upload, signal: undefined }
    }
    if (isReleased) await setups.clearAtomicInitialUpload(setupId)
    throw error
  }
}

async function runApproved(options: FirstSyncOptions, approvedPlan?: PreflightPlan): Promise<FirstSyncResult> {
  const { setups, setupId, input, runEngine } = options
  const { db, transport, endpoint } = input
  const { preflight } = await setups.require(setupId)
  const verify = async (signal?: AbortSignal) => ({
    db,
    remoteVaultId: endpoint.remoteVaultId,
    postflight: await inspectConnectionWithRetry({ ...input, signal }),
    pending: await countPendingSyncWork(db, endpoint.remoteVaultId),
  })

  if (!usesAtomicUpload(preflight)) {
    const { signal } = input
    // What the user changes meanwhile is left to the next run.
    const run = await runEngine({ skipStateSync: true, skipPush: true, signal })
    await transport.renewFirstConnectExecution(signal)
    const approvedManifestCursor = preflight.manifestCursor
    const evidence = await buildConvergenceEvidence({ run, approvedManifestCursor, ...(await verify(signal)) })
    return { ...run, firstConnectConvergence: evidence }
  }

  const { upload, signal } = await uploadAll(options, preflight, approvedPlan)
  let run = describeUploadOnly(preflight, upload, input)
  if (preflight.risk !== 'upload_only') {
    await transport.renewFirstConnectExecution(signal)
    const firstConnectKeepBoth = preflight.risk === 'merge_keep_both'
    run = await runEngine({ skipStateSync: true, skipPush: true, firstConnectKeepBoth, signal })
    run = { ...run, push: { ...run.push, uploaded: [...upload.uploaded, ...run.push.uploaded] } }
  }
  const evidence = await buildAtomicConvergenceEvidence({ ...upload, preflight, ...(await verify(signal)) })
  if (evidence.reasons.length > 0) await setups.clearAtomicInitialUpload(setupId)
  return { ...run, firstConnectConvergence: evidence }
}

/**
 * A committed upload is all in the cloud vault. When the run can't go on from there, as after a change by another
 * device, only a fresh review can: it finds the uploaded files on both sides.
 */
async function forgetCommittedUpload({ setups, setupId, input }: FirstSyncOptions, failure: unknown): Promise<void> {
  const mayResume = input.signal?.aborted || (failure instanceof TransportError && failure.retryable)
  const setup = mayResume ? null : await setups.load()
  if (setup?.id !== setupId) return
  const outcome = await askAtomicOutcome(setup, input)
  if (outcome?.state === 'committed') await setups.clearAtomicInitialUpload(setupId)
}

/** The first run of a confirmed setup: does what the user approved, then proves that both sides are the same. */
export async function runFirstSync(options: FirstSyncOptions): Promise<FirstSyncResult> {
  const { setups, setupId } = options
  // Files that are known to be synced need not be downloaded to be compared.
  const input = { ...options.input, remoteVaultId: options.input.endpoint.remoteVaultId }
  try {
    return await runFencedInitialSync({
      setups,
      setupId,
      input,
      execute: (approvedPlan) => runApproved({ ...options, input }, approvedPlan),
    })
  } catch (error) {
    await forgetCommittedUpload(options, error).catch(() => {})
    throw error
  }
}
