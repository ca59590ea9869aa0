import type { BindingEndpoint, RecoveryReview, SyncRunConnection } from '#shared/sync/service/index.ts'
import type { LocalPathState, PullMutation, PullRecoveryHooks } from '../run/types.ts'

export interface RecoveryRunHeader {
  version: 1
  runId: string
  bindingFingerprint: string
  endpointKind: SyncRunConnection['kind']
  setupId?: string
  phase: 'started' | 'mutating' | 'recovery_required' | 'succeeded' | 'retired'
  startedAt: number
  updatedAt: number
}

export type RetirementReason = 'committed' | 'compensated' | 'aborted'

/** How far one change of a file has come. */
export interface RecoveryOperation {
  operationId: string
  mutation: PullMutation
  phase: 'prepared' | 'publishing' | 'published' | 'db_committed' | 'retired' | 'review_required'
  /** The path that keeps the old file until the change is committed. */
  preimagePath: string | null
  /** The path to which the new file is moved if the change is undone. */
  postimagePath: string | null
  createdAt: number
  updatedAt: number
  outcome?: { operationId: string; postimage: LocalPathState }
  /** The staging file was proven to be this operation's. */
  stageClaimedAt?: number
  error?: string
  retirement?: { reason: RetirementReason; at: number }
}

export interface RecoveryRunJournal extends RecoveryRunHeader {
  operations: Record<string, RecoveryOperation>
}

export type RecoveryOutcome = 'none' | 'recovered' | 'review_required'

/** Follows the run of one binding, and finishes or undoes what it left. Each call takes the binding's lease. */
export interface SelectiveRecoveryJournal {
  beginRun(run: { runId: string; startedAt: number; connection?: SyncRunConnection }): Promise<void>
  /** The options of the run by which it reports each change. */
  hooks: PullRecoveryHooks
  completeRun(): Promise<void>
  /** Removes the records of a run that has ended. */
  finalizeCompletedRun(runId: string): Promise<void>
  markRecoveryRequired(error: unknown): Promise<void>
  recover(runId: string): Promise<RecoveryOutcome>
  /** Call this before the account or its cloud vault is deleted, so that no file of the run stays behind. */
  clearOwnedArtifactsForAccount(runId: string): Promise<void>
  /** Ends every review of the run. What lies at a path stays; the folder holds the rest, null when there was none. */
  keepWhatIsThere(runId: string): Promise<{ folder: string | null }>
}

/** The fields of a stored run that the gate needs. */
export type RecoveryEntry = Pick<RecoveryRunHeader, 'runId' | 'bindingFingerprint' | 'endpointKind' | 'setupId'>

/** Nothing of sync may change before what interrupted runs left is settled. */
export interface RecoveryGate {
  /** Settles it; false when something can't be trusted or needs the user. Never throws. */
  verifyRecoveryEvidence(): Promise<boolean>
  reconcileSelectiveRecoveryJournals(): Promise<void>
  hasUnverifiedSyncEvidence(): Promise<boolean>
  hasOrphanRecoveryJournal(): Promise<boolean>
  /** Returns the known bindings by their fingerprints. */
  collectKnownBindings(): Promise<Map<string, BindingEndpoint>>
  checkProvisionalRecoveryIdentity(entry: RecoveryEntry): Promise<void>
  finalizeRecoveredRun(binding: BindingEndpoint, entry: RecoveryEntry): Promise<void>
  listRecoveryReviews(): Promise<RecoveryReview[]>
  keepWhatIsThere(runId: string): Promise<{ folder: string | null }>
}
