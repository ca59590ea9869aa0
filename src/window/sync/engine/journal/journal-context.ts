import type { TransactionScope } from '#shared/database/index.ts'
import type { SyncBinding } from '#shared/sync/binding/index.ts'
import type { ProtocolLimits } from '../protocol/index.ts'
import type { CaptureStaging } from './capture-staging.ts'

/**
 * What every function of a journal works on. Those that take a transaction beside it run inside their caller's;
 * all others open their own.
 */
export interface JournalContext {
  readonly db: TransactionScope
  readonly binding: Readonly<SyncBinding>
  readonly limits: Readonly<ProtocolLimits>
  readonly staging: CaptureStaging
  /** Items that are neither sent nor applied for now. */
  postponed: readonly string[]
}

/** Proof that its holder started the current run. Starting another, pausing and resuming make it stale. */
export interface RunToken {
  bindingId: string
  generation: number
}
