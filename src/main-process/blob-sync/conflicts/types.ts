import type { FileApi } from '#shared/files/index.ts'
import type {
  BindingLeaseToken,
  ConflictChoice,
  ConflictDetail,
  ConflictRecord,
  ConflictVersions,
  SyncBindingRef,
} from '#shared/sync/service/index.ts'
import type { CallbackDb, Scope } from '../../database/types.ts'

export interface ConflictOptions {
  /** Held by the caller. Without it, the work waits for its turn on the folder. */
  lease?: BindingLeaseToken
  /** Throws when the folder was disconnected meanwhile. Called again inside the transactions. */
  assertBindingActive?(transaction?: Scope): Promise<void>
  /** Hears of every step that lasts; what it throws ends the work there. */
  fault?(step: string): Promise<void>
}

export type NewConflict = Pick<ConflictRecord, 'originalPath' | 'conflictCopyPath' | 'originalKept' | 'fileKind'>

/** The conflicts of each binding, and the user's choices. Each of its operations first ends what a crash has cut off. */
export interface ConflictStore {
  /** At the start of a run. */
  recoverPending(db: CallbackDb, files: FileApi, binding: SyncBindingRef, options?: ConflictOptions): Promise<void>
  record(
    db: CallbackDb,
    binding: SyncBindingRef,
    conflicts: readonly NewConflict[],
    options?: ConflictOptions & {
      /** The user has chosen to keep both of every conflict, but has not seen them yet. */
      resolvedAsBoth?: boolean
    },
  ): Promise<void>
  /** What the Conflict Center shows. If the user has removed or renamed one of the versions, the conflict is settled. */
  listReviewable(
    db: CallbackDb,
    files: FileApi,
    binding: SyncBindingRef,
    options?: ConflictOptions,
  ): Promise<ConflictRecord[]>
  detail(
    db: CallbackDb,
    files: FileApi,
    binding: SyncBindingRef,
    id: string,
    options?: ConflictOptions,
  ): Promise<ConflictDetail>
  resolve(
    db: CallbackDb,
    files: FileApi,
    binding: SyncBindingRef,
    id: string,
    choice: ConflictChoice,
    versions: ConflictVersions,
    options?: ConflictOptions,
  ): Promise<ConflictRecord>
}
