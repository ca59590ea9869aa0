import type { SkippedEntry } from '#shared/sync/tree/index.ts'
import type { JournalStatus } from '../journal/index.ts'
import type { WaitingFile } from './postponed-items.ts'

export const SKIPPED_EXAMPLES = 5

export interface SkippedEntries {
  count: number
  /** The first skipped entries. A capture has its title for a path. */
  examples: { path: string; reason: SkippedEntry['reason'] | 'capture' }[]
}

/** The result of one scan of the folder. */
export interface ObservationResult {
  files: number
  bytes: number
  changed: number
  /** The number of known items that were skipped. */
  deferred: number
  /** The number of files that are still being written. */
  settling?: number
  skipped?: SkippedEntries
  /** The number of attachments and records that are left for a later pass. */
  statePending?: number
  /** The number of index rows that were updated for received files. */
  projected?: number
}

/** The result of one pass. */
export interface SyncPassResult {
  /**
   * "waiting" means that everything left has to wait for an item that failed, or whose content is still being
   * transferred.
   */
  state: 'caught_up' | 'pending' | 'attention' | 'waiting'
  /** Whether the pass reached its limits, so that there may be more to do. */
  isFull: boolean
  /** The file that failed and will be tried again later. */
  waitingFile?: WaitingFile
  /** Settles when the long transfer ends that uses the connection. */
  transfer?: Promise<unknown>
  blockedReason?: string
  receivedPages: number
  sent: number
  applied: number
  reviews: number
  observation?: ObservationResult
  journal: JournalStatus
  /** Undefined if there were too many paths. */
  appliedPaths?: string[]
  /** The received copies of notes of which another device has kept two versions. */
  keptCopies: string[]
}
