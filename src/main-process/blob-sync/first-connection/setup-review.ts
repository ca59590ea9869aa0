import type {
  BindingEndpoint,
  ConnectionReview,
  PreflightSummary,
  SetupReviewReason,
} from '#shared/sync/service/index.ts'
import { inspectConnectionWithRetry } from './inspect-connection.ts'
import { summarizePreflight } from './preflight-summary.ts'
import type { ConnectionSetupStore } from './setup-store.ts'
import type { PreflightInput, PreflightPlan } from './types.ts'

/** A run was about to act on a plan that no longer holds. */
export class InitialSyncPreconditionError extends Error {
  override readonly name = 'InitialSyncPreconditionError'
  readonly code = 'review_required'
  readonly reasons: readonly SetupReviewReason[]
  readonly plan?: PreflightPlan

  constructor(reasons: readonly SetupReviewReason[], plan?: PreflightPlan) {
    super('The sync endpoints changed after review. A fresh review is required.')
    this.reasons = reasons
    this.plan = plan
  }
}

/** The user confirmed a plan that no longer holds. */
export class ConnectionSetupReviewRequiredError extends Error {
  override readonly name = 'ConnectionSetupReviewRequiredError'
  readonly code = 'review_required'
  readonly reasons: SetupReviewReason[]
  readonly review: ConnectionReview

  constructor(reasons: SetupReviewReason[], review: ConnectionReview) {
    super('The sync endpoints changed after review. Review the refreshed plan before continuing.')
    this.reasons = reasons
    this.review = review
  }
}

/** For each reason, the fields that must be unchanged. */
const COMPARED = [
  ['manifest_cursor', ['manifestCursor']],
  ['manifest_snapshot_digest', ['manifestSnapshotDigest']],
  ['local_digest', ['localDigest']],
  ['remote_digest', ['remoteDigest']],
  ['settings_digest', ['settingsDigest']],
  ['topology', ['risk', 'mergeAllowed', 'blockedReason']],
  [
    'counts',
    [
      'localCount',
      'remoteCount',
      'remoteBlobCount',
      'identicalCount',
      'localOnlyCount',
      'remoteOnlyCount',
      'collisionCount',
      'duplicateCount',
    ],
  ],
  ['bytes', ['inspectedLocalBytes', 'inspectedRemoteBytes', 'plannedUploadBytes', 'plannedDownloadBytes']],
] as const satisfies readonly [SetupReviewReason, readonly (keyof PreflightSummary)[]][]

/** What has changed since the plan was approved. A plan that may not run counts as changed. */
export function diffSetupReview(
  { preflight: approved }: { preflight: PreflightSummary },
  plan: PreflightPlan,
): SetupReviewReason[] {
  const fresh = summarizePreflight(plan)
  return COMPARED.filter(([, fields]) => fields.some((field) => fresh[field] !== approved[field])).map(
    ([reason]) => reason,
  )
}

export const withBlockedPlan = (reasons: SetupReviewReason[], plan: PreflightPlan): SetupReviewReason[] =>
  plan.mergeAllowed || reasons.includes('topology') ? reasons : [...reasons, 'topology']

export interface SetupRunInput extends PreflightInput {
  /** What the run works on. */
  endpoint: BindingEndpoint
  runId: string
}

/** Inspects both sides again just before they are changed. Any difference asks for a fresh review. */
export async function revalidateSetupReview(
  store: ConnectionSetupStore,
  setupId: string,
  input: SetupRunInput,
): Promise<PreflightPlan> {
  const setup = await store.load()
  const mayRun = setup?.stage === 'confirmed' || setup?.stage === 'snapshot_ready'
  if (setup?.id !== setupId || !(mayRun || (setup.stage === 'run_started' && setup.runId === input.runId)))
    throw new InitialSyncPreconditionError(['setup_state'])

  let plan: PreflightPlan
  try {
    plan = await inspectConnectionWithRetry({ ...input, localPath: setup.localPath })
  } catch (error) {
    if (input.signal?.aborted) throw error
    await store.markReviewRequired(setupId, null, ['revalidation_failed'])
    throw new InitialSyncPreconditionError(['revalidation_failed'])
  }
  const { localPath, remoteVaultId } = input.endpoint
  const reasons = diffSetupReview(setup, plan)
  if (localPath !== setup.localPath || remoteVaultId !== setup.remoteVaultId) reasons.push('endpoint_identity')
  const found = withBlockedPlan(reasons, plan)
  if (found.length === 0) return plan
  await store.markReviewRequired(setupId, plan, found)
  throw new InitialSyncPreconditionError(found, plan)
}
