import type { EligibilityReport } from './run-result.ts'
import type { BindingEndpoint, SyncRunSnapshot, SyncRunTrigger } from './runs.ts'
import type { StorageQuota } from './transport-error.ts'

/** The signed-in account as the main process stores it. While the vault is locked, its keys are null. */
export interface SyncSessionRecord {
  email: string
  userId: string
  sessionToken: string
  masterKey: Uint8Array | null
  vaultKey: Uint8Array | null
  wrappedVaultKey: Uint8Array | null
  encryptionSalt: Uint8Array | null
  /** The service that the account belongs to. */
  workerUrl: string
  savedAt: number
}

export type SyncResult = { ok: true } | { ok: false; error: string }

export interface BindingControlsState {
  pausedBindings: BindingEndpoint[]
  /** What an interrupted run has left waits for a review. */
  isInterrupted: boolean
}

export interface BindingRefusal {
  ok: false
  code: 'binding_not_found' | 'endpoint_busy' | 'marker_removal_failed' | 'persistence_failed' | 'recovery_required'
  message: string
  activeRun?: SyncRunSnapshot
}

/** The result of pausing and disconnecting. */
export type BindingControlResult = { ok: true; controls: BindingControlsState } | BindingRefusal

export type BindVaultResult =
  | { ok: true; canonicalPath: string }
  | { ok: false; error: string; code?: string; conflictingPath?: string }

export interface SyncHealthReport {
  available: boolean
  binding: BindingEndpoint | null
  lastCompletedAt: number | null
  lastSuccessfulAt: number | null
  lastError: { code: string; message: string; at: number } | null
  partialFailureCount: number
  needsReconciliation: boolean
  eligibility: EligibilityReport | null
  quota: (StorageQuota & { blockedAt: number; noticeShownAt: number | null }) | null
  pendingUploads: number
  pendingDownloads: number
  retryQueue: number
  stateQueue: number
  conflicts: number
  pendingDeletionDecisions: number
  skippedFiles: { path: string; sizeBytes: number; limitBytes: number; reason: 'file_too_large' }[]
}

/** Without `available` it says that nothing is known, with it that there is nothing to tell. */
export const emptyHealthReport = (available: boolean): SyncHealthReport => ({
  available,
  binding: null,
  lastCompletedAt: null,
  lastSuccessfulAt: null,
  lastError: null,
  partialFailureCount: 0,
  needsReconciliation: false,
  eligibility: null,
  quota: null,
  pendingUploads: 0,
  pendingDownloads: 0,
  retryQueue: 0,
  stateQueue: 0,
  conflicts: 0,
  pendingDeletionDecisions: 0,
  skippedFiles: [],
})

export interface SyncActivityEntry {
  id: string
  runId: string
  kind: string
  outcome: 'success' | 'warning' | 'error' | 'info'
  endpointKind: 'active' | 'provisional'
  trigger: SyncRunTrigger | null
  uploaded: number
  downloaded: number
  deleted: number
  failed: number
  conflicts: number
  autoMerged: number
  pendingDeletionDecisions: number
  occurrenceCount: number
  errorCode: string | null
  recoveryStatus: string | null
  createdAt: number
}

export interface SyncActivityList {
  available: boolean
  entries: SyncActivityEntry[]
  ignoredCorruptEntries: number
}
