import type { ConvergenceEvidence } from './first-connection.ts'
import type { SyncRunTrigger } from './runs.ts'

export type SkipReason =
  | 'invalid-path'
  | 'hidden-path'
  | 'system-directory'
  | 'excluded-folder'
  | 'images-disabled'
  | 'audio-disabled'
  | 'pdf-disabled'
  | 'unsupported-type'
  | 'oversized'
  | 'unreadable-file'
  | 'unreadable-directory'
  | 'symbolic-link'
  | 'same-name'

/** A file or folder that does not take part in sync. */
export interface SkipRecord {
  path: string
  reason: SkipReason
  side: 'local' | 'remote'
  scope: 'path' | 'subtree'
  bytes?: number
  /** The file whose name differs from this one only in letter case or Unicode form. */
  sameAs?: string
}

/** Why such a file is left out, and what to do. */
export const sameNameText = (sameAs: string): string =>
  `its name differs from “${sameAs}” only in letter case or accents: rename one of them`

export interface IncompleteSubtree {
  path: string
  reason: SkipReason
}

export interface EligibilityReport {
  local: LocalScanSummary & { incompleteSubtrees: IncompleteSubtree[] }
  remote: LocalScanSummary
  deletionInferenceBlocked: SkipRecord[]
  hasUnresolvedItems: boolean
}

interface LocalScanSummary {
  scanComplete: boolean
  eligibleFileCount: number
  skipped: SkipRecord[]
}

export type SyncRunPhase =
  | 'prepare'
  | 'scan-local-before-pull'
  | 'pull-remote'
  | 'apply-remote-to-local'
  | 'resolve-conflicts'
  | 'scan-local-before-push'
  | 'push-local-to-remote'
  | 'state-sync'
  | 'finalize'

export interface PullFailure {
  path: string
  code: string
}

export interface PushResult {
  uploaded: { path: string; blobId: string; version: number }[]
  deleted: { path: string; blobId: string }[]
  failed: (PullFailure & { action: 'create' | 'update' | 'delete' })[]
  /** A run looks at every file. Those that it left alone are too many to be listed. */
  unchanged: number
  declinedDeletes: string[]
}

export interface LocalFileChange {
  path: string
  action: 'added' | 'changed' | 'deleted' | 'renamed'
  /** "new_words": another device has protected the note, and its older words were taken out. */
  source: 'download' | 'remote_move' | 'remote_delete' | 'auto_merge' | 'conflict_copy' | 'new_words'
  oldPath?: string
  /** The whole folder went, and its old place is gone. */
  folderMove?: { oldPath: string; newPath: string }
}

export interface ConflictResolution {
  originalPath: string
  conflictCopyPath: string
  originalKept: 'local' | 'remote'
  fileKind: 'text' | 'binary'
  /** An equal copy lay there already. */
  deduped: boolean
}

export interface ResolutionAuditEntry {
  pathHash: string
  operation: 'same_path_conflict' | 'duplicate_remote_path'
  reason: string
  action: string
  canonicalBlobId: string
  canonicalVersion: number
  otherBlobId?: string
  otherVersion?: number
  result: 'pending_upload' | 'synced' | 'preserved_copy'
  timestamp: number
  sourcePhase: 'resolve-conflicts'
}

export interface PushAuditEntry {
  pathHash: string
  blobId: string
  action: 'remote_create' | 'remote_update' | 'remote_delete'
  reason: string
  previousHash: string | null
  currentHash: string | null
  previousRemoteVersion: number | null
  sourcePhase: 'push-local-to-remote'
}

export type DeletionDirection = 'local-to-cloud' | 'cloud-to-local'

export type SyncRunEffect =
  | {
      type: 'sync-warning'
      code: 'delete-decision-persistence-failed' | 'state-sync-failed'
      message: string
    }
  | { type: 'local-file-renamed'; oldPath: string; path: string; source: 'remote-pull' }
  | { type: 'local-file-created'; path: string; source: 'remote-pull' | 'conflict-copy' }
  | { type: 'local-file-updated'; path: string; source: 'remote-pull' | 'auto-merge' }
  | { type: 'local-file-deleted'; path: string; source: 'remote-delete' }
  | { type: 'conflict-copy-created'; path: string; originalPath: string }
  | { type: 'remote-file-uploaded'; path: string; blobId: string; version: number }
  | { type: 'remote-file-deleted'; path: string; blobId: string }
  | { type: 'state-sync-applied' | 'state-sync-pushed'; count: number }
  | {
      type: 'sync-delete-decision-pending'
      direction: DeletionDirection
      status: 'pending' | 'resolution_requested'
      pathCount: number
      paths: string[]
    }

export interface SyncPhaseRecord {
  phase: SyncRunPhase
  startedAt: number
  ok: boolean
  counts?: Record<string, number>
  error?: string
  completedAt?: number
  durationMs?: number
}

export interface SyncRunDebugSummary {
  runId: string
  vaultId: string
  trigger: SyncRunTrigger
  startedAt: number
  completedAt: number
  durationMs: number
  phases: SyncPhaseRecord[]
  effectCounts: Partial<Record<SyncRunEffect['type'], number>>
  filesBefore: number
  filesAfter: number
  skipped: SkipReason[]
  errors: string[]
  pushDecisions: PushAuditEntry[]
  resolutionDecisions: ResolutionAuditEntry[]
}

export interface DeletionDecisionSummary {
  pendingCount: number
  resolutionRequestedCount: number
  converged: boolean
  available: boolean
  blockedReason?: 'persistence-unavailable'
}

/** The result of a successful run, as the windows get it. */
export interface SyncRunSuccess {
  ok: true
  pull: {
    downloaded: { path: string; version: number }[]
    locallyDeleted: string[]
    renamed: { oldPath: string; newPath: string; blobId: string }[]
    conflicts: { path: string; localVersion: number; remoteVersion: number }[]
    failed: PullFailure[]
  }
  push: PushResult
  effects: SyncRunEffect[]
  debugSummary: SyncRunDebugSummary
  localFileChanges: LocalFileChange[]
  conflictsResolved: ConflictResolution[]
  autoMerged: string[]
  deletionDecisions: DeletionDecisionSummary
  eligibility: EligibilityReport
  stateSync?: { pushed: number; applied: number; appliedEntityKeys: string[] }
  /** Set only for the first run of a connection. */
  firstConnectConvergence?: ConvergenceEvidence
}
