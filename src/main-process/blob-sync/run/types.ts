import type { FileApi } from '#shared/files/index.ts'
import type { SyncTypeToggles } from '#shared/sync/index.ts'
import type {
  BindingLeaseToken,
  BlobTransport,
  Fetcher,
  FileMetadataRecord,
  FolderRename,
  SyncRunProgress,
  SyncRunTrigger,
} from '#shared/sync/service/index.ts'
import type { CallbackDb } from '../../database/types.ts'
import type { SettingsSealing } from '../../settings/index.ts'
import type { EligibilityReport, SkipReason, SyncStateRow } from '../ground/types.ts'
import type { ProtectionReplacementIntent } from '../protection-replacements.ts'

/** What a path of the vault holds. The hash is null when nothing lies there. */
export interface LocalPathState {
  exists: boolean
  hash: string | null
}

/** The sync state that proves a change of a file committed. */
export type PullDbPostcondition =
  | {
      kind: 'state_upsert'
      path: string
      vaultId: string
      localHash: string
      blobId: string
      remoteVersion: number
      syncStatus: SyncStateRow['sync_status']
      runId: string
      operationId: string
    }
  | { kind: 'state_delete'; path: string; vaultId: string; runId: string; operationId: string }

interface PullMutationIdentity {
  operationId: string
  remoteBlobId: string
  remoteVersion: number
  dbPostcondition: PullDbPostcondition
}

export interface PullWriteMutation extends PullMutationIdentity {
  kind: 'write'
  path: string
  stagingPath: string
  expected: LocalPathState
  desiredPostimageHash: string
}

export interface PullDeleteMutation extends PullMutationIdentity {
  kind: 'delete'
  path: string
  expected: LocalPathState
}

export interface PullRenameMutation extends PullMutationIdentity {
  kind: 'rename'
  oldPath: string
  newPath: string
  expectedSource: LocalPathState
  expectedTarget: LocalPathState
  desiredPostimageHash: string
}

/** One change that a run makes to a file of the vault because of the cloud. */
export type PullMutation = PullWriteMutation | PullDeleteMutation | PullRenameMutation

/** Lets recovery follow every change of a file, and carry out its last step. */
export interface PullRecoveryHooks {
  onBeforeLocalPathMutation?(mutation: PullMutation): Promise<void>
  onLocalPathMutationApplied?(
    mutation: PullMutation,
    outcome: { operationId: string; postimage: LocalPathState },
  ): Promise<void>
  onLocalPathMutationAborted?(mutation: PullMutation): Promise<void>
  onLocalWriteStageClaimed?(mutation: PullWriteMutation): Promise<void>
  onLocalPathMutationCommitted?(mutation: PullMutation): Promise<void>
  publishStagedLocalWrite?(publication: {
    mutation: PullWriteMutation
    fs: FileApi
    stagingAbsolutePath: string
    targetAbsolutePath: string
  }): Promise<void>
  publishLocalDelete?(publication: {
    mutation: PullDeleteMutation
    fs: FileApi
    targetAbsolutePath: string
  }): Promise<void>
  publishLocalRename?(publication: {
    mutation: PullRenameMutation
    fs: FileApi
    sourceAbsolutePath: string
    targetAbsolutePath: string
  }): Promise<void>
}

export interface SyncRunOptions extends PullRecoveryHooks {
  vaultDir: string
  vaultId: string
  vaultKey: Uint8Array
  sessionToken: string
  workerUrl: string
  fetcher?: Fetcher
  transport?: BlobTransport
  db: CallbackDb
  fs: FileApi
  settings: SettingsSealing
  /** A private folder outside the vault. What a run downloads waits there, sealed. */
  spoolDir: string
  runId?: string
  trigger?: SyncRunTrigger
  signal?: AbortSignal
  bindingLease?: BindingLeaseToken
  syncToggles?: SyncTypeToggles
  excludedFolders?: readonly string[]
  replacementIntents?: readonly ProtectionReplacementIntent[]
  /** Every conflict leaves both versions, as the user chose for a first connection. */
  firstConnectKeepBoth?: boolean
  skipPush?: boolean
  skipStateSync?: boolean
  markSyncWrite?(absolutePath: string, hash: string): void
  withReceiveFlag?<Result>(work: () => Promise<Result>): Promise<Result>
  /** Once, before the run first changes the vault or acts on a decision of the user. */
  onBeforeLocalMutation?(): Promise<void>
  onPhase?(phase: SyncRunPhase): void
  onProgress?(progress: SyncRunProgress): void
  /** Refuses to run unless all hooks of recovery are given. */
  requireSelectiveRecovery?: boolean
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

/** The decrypted bytes of a blob, read when they are needed. */
export interface RemoteContent {
  hash: string
  size: number
  read(): Promise<Uint8Array>
}

export interface PlannedDownload {
  path: string
  content: RemoteContent
  version: number
  metadata: FileMetadataRecord
  blobId: string
  expectedLocal: LocalPathState
  desiredPostimageHash: string
}

export interface PlannedDeletion {
  logicalPath: string
  expectedLocalExists: boolean
  expectedLocalHash: string | null
  remoteBlobId: string
  remoteVersion: number
  tombstoneVerified: boolean
}

export interface PlannedRename {
  oldPath: string
  newPath: string
  blobId: string
  folderRename?: FolderRename
  expectedSource: LocalPathState
  expectedTarget: LocalPathState
  desiredPostimageHash: string
  remoteVersion: number
  applyIntentId?: string
}

export interface PlannedConflict {
  path: string
  localVersion: number
  remoteVersion: number
  blobId: string
  metadata?: FileMetadataRecord
  /** Of a file that is new to this vault; any other is downloaded when the conflict is resolved. */
  remoteContent?: RemoteContent
  wrappedDek?: Uint8Array | null
}

/** A second blob at the path of another one, with other content. */
export interface RemoteDuplicate {
  path: string
  blobId: string
  version: number
  metadata: FileMetadataRecord
  content: RemoteContent
  wrappedDek: Uint8Array | null
  canonicalBlobId: string
  canonicalVersion: number
}

export interface PlannedStateUpsert {
  /** Its ancestor is not read yet: whoever writes the row takes it from `ancestor`. */
  state: Omit<SyncStateRow, 'ancestor_content'>
  ancestor: RemoteContent | null
}

export interface PullFailure {
  path: string
  code: string
}

/** What a run is going to change in the vault because of the cloud, and after it what it has changed. */
export interface PullPlan {
  downloaded: PlannedDownload[]
  locallyDeleted: string[]
  localDeletionPlans: PlannedDeletion[]
  renamed: PlannedRename[]
  /** The rest of the run leaves them alone. */
  quarantinedPaths: string[]
  conflicts: PlannedConflict[]
  remoteDuplicates: RemoteDuplicate[]
  remoteDuplicateDeletes: { path: string; blobId: string; version: number }[]
  failed: PullFailure[]
  stateUpserts: PlannedStateUpsert[]
  stateDeletes: { path: string }[]
  liveRemotePaths: string[]
  nextCursor?: number
  resyncRequired?: boolean
}

export interface PushResult {
  uploaded: { path: string; blobId: string; version: number }[]
  deleted: { path: string; blobId: string }[]
  failed: (PullFailure & { action: 'create' | 'update' | 'delete' })[]
  unchanged: string[]
  declinedDeletes: string[]
}

export interface LocalFileChange {
  path: string
  action: 'added' | 'changed' | 'deleted' | 'renamed'
  source: 'download' | 'remote_move' | 'remote_delete' | 'auto_merge' | 'conflict_copy'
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
  action: 'remote_unchanged' | 'remote_create' | 'remote_update' | 'remote_delete'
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

/** What `runVaultSync` returns; the coordinator's result of the same name tells the windows of it. */
export interface SyncRunResult {
  pull: PullPlan
  push: PushResult
  effects: SyncRunEffect[]
  localFileChanges: LocalFileChange[]
  debugSummary: SyncRunDebugSummary
  conflictsResolved: ConflictResolution[]
  autoMerged: string[]
  deletionDecisions: DeletionDecisionSummary
  eligibility: EligibilityReport
  stateSync?: { pushed: number; applied: number; appliedEntityKeys: string[] }
}

/** What every step of a run needs that changes files of the vault. */
export interface VaultMutationContext extends PullRecoveryHooks {
  db: CallbackDb
  fs: FileApi
  vaultDir: string
  vaultId: string
  runId: string
  markSyncWrite?(absolutePath: string, hash: string): void
  signal?: AbortSignal
}

/**
 * Writes the planned downloads, carries out the planned deletions and commits the plan's sync state; the renames
 * are done by then. Leaves in the plan what it has applied.
 */
export type ApplyPullPlan = (
  context: VaultMutationContext,
  plan: PullPlan,
  apply: {
    /** Of the first scan, as the renames have left them. */
    scannedPaths: ReadonlySet<string>
    /** A rename has changed the vault already, so that a cancellation needs recovery. */
    hasPublished: boolean
    /** By the new path: the old one. A download to a path whose rename was not applied is quarantined. */
    plannedRenames: ReadonlyMap<string, string>
  },
) => Promise<LocalFileChange[]>

/** Settles the plan's conflicts and duplicates; what it can't settle becomes a failure of the plan. */
export type ResolveSyncConflicts = (
  context: VaultMutationContext & { vaultKey: Uint8Array; client: BlobTransport; keepBoth: boolean },
  plan: PullPlan,
  audit: ResolutionAuditEntry[],
) => Promise<{ conflictsResolved: ConflictResolution[]; autoMerged: string[]; localFileChanges: LocalFileChange[] }>
