import type { SkippedEntry } from '#shared/sync/tree/index.ts'
import type { JournalStatus } from '../journal/index.ts'
import type { WaitingFile } from './postponed-items.ts'

export interface SkippedEntries {
  count: number
  /** The first five. */
  examples: SkippedEntry[]
}

/** What one look at the folder has found. */
export interface ObservationResult {
  files: number
  bytes: number
  changed: number
  /** Known items that were left alone. */
  deferred: number
  /** Files that are still being written. */
  settling?: number
  skipped?: SkippedEntries
  /** Attachments and records that a later pass can settle. */
  statePending?: number
  /** Rows of the index that now follow received files. */
  projected?: number
}

/** What one pass of a connected folder has done. */
export interface SyncPassResult {
  /** "waiting" when nothing could be done before an item that failed, or whose content is on its way. */
  state: 'caught_up' | 'pending' | 'attention' | 'waiting'
  /** The pass has done as much as one may, and there can be more. */
  isFull: boolean
  /** The file that failed and is tried again later. */
  waitingFile?: WaitingFile
  /** Ends with the long transfer that has the line. */
  transfer?: Promise<unknown>
  blockedReason?: string
  receivedPages: number
  sent: number
  applied: number
  reviews: number
  observation?: ObservationResult
  journal: JournalStatus
  /** Missing when there were too many to name. */
  appliedPaths?: string[]
}
