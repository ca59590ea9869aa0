import { create } from 'zustand'
import type { RegistryEntry } from '#shared/sync/binding/index.ts'
import type { ReviewView } from '../apply/index.ts'
import type { ReviewCase } from '../journal/index.ts'
import type { SkippedEntries } from '../passes/results.ts'
import type { VaultListEntry } from '../protocol/index.ts'
import type { ConnectionPreviewRecord } from '../setup/index.ts'

export type FoundationSyncState =
  | 'signed_out'
  | 'locked'
  | 'loading'
  | 'ready'
  | 'syncing'
  | 'synced'
  | 'pending'
  | 'paused'
  | 'attention'
  | 'error'

export interface FoundationSyncStatus {
  state: FoundationSyncState
  /** A code; errorMessage has its text. */
  error: string | null
  /** The file or folder that the error is about, if it is one. */
  errorPath: string | null
  /** How the open folder is connected for this account. */
  binding: RegistryEntry | null
  /**
   * Another account, service or copy of the folder left this connection in the way. Until `disconnect` has retired it,
   * the folder can't be connected.
   */
  obstacle: RegistryEntry | null
  /** The connection was approved, but is not finished. */
  prepared: boolean
  vaults: VaultListEntry[]
  catalogueLoaded: boolean
  preview: ConnectionPreviewRecord | null
  /** The conflict shown, if any. */
  reviews: ReviewView[]
  /** Why the last choice for the conflict shown was not carried out; a code. */
  reviewFailure: string | null
  /** The current page of the Conflict Center. */
  reviewCases: ReviewCase[]
  reviewOpen: boolean
  /** For each page that the user has reached, the conflict after which it begins. */
  reviewCursors: string[]
  reviewHasMore: boolean
  conflicts: number
  lastChecked: number | null
  skipped: SkippedEntries | null
}

export const INITIAL_SYNC_STATUS: FoundationSyncStatus = {
  state: 'signed_out',
  error: null,
  errorPath: null,
  binding: null,
  obstacle: null,
  prepared: false,
  vaults: [],
  catalogueLoaded: false,
  preview: null,
  reviews: [],
  reviewFailure: null,
  reviewCases: [],
  reviewOpen: false,
  reviewCursors: [''],
  reviewHasMore: false,
  conflicts: 0,
  lastChecked: null,
  skipped: null,
}

/** What the screens of sync show. Only the controller writes it. */
export const foundationSyncStore = create<FoundationSyncStatus>(() => INITIAL_SYNC_STATUS)
