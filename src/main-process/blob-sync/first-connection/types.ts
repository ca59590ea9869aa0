import type { FileApi } from '#shared/files/index.ts'
import type { SyncTypeToggles } from '#shared/sync/index.ts'
import type {
  AtomicSetupMode,
  ConnectionMode,
  ConnectionSetup,
  ConvergenceEvidence,
  PreflightReview,
  SyncServiceClient,
} from '#shared/sync/service/index.ts'
import type { CallbackDb } from '../../database/types.ts'
import type { EligibilityReport } from '../ground/types.ts'

export interface PreflightEntry {
  path: string
  bytes: number
  /** The hash of the content, or a placeholder if the content was not read. */
  hash: string
}

/** A path that exists on both sides with different contents. */
export interface PathCollision {
  path: string
  localBytes: number
  remoteBytes: number
  localHash: string
  remoteHash: string
}

/** Several blobs of the cloud vault have one path. */
export interface RemotePathDuplicate {
  path: string
  canonicalBlobId: string
  canonicalHash: string
  identicalDuplicateBlobIds: string[]
  conflictingDuplicateBlobIds: string[]
  duplicateBytes: number
}

/** The service replaced a damaged file by an older version while it was inspected. */
export interface RemoteRecovery {
  path: string
  damagedVersion: number
  restoredFromVersion: number
  repairedVersion: number
}

/** The comparison of both sides of a first connection, path by path. */
export interface PreflightPlan extends Omit<PreflightReview, 'counts' | 'riskyPathExamples' | 'eligibility'> {
  identical: PreflightEntry[]
  localOnly: PreflightEntry[]
  remoteOnly: PreflightEntry[]
  collisions: PathCollision[]
  remoteDuplicates: RemotePathDuplicate[]
  remoteRecoveries?: RemoteRecovery[]
  eligibility: EligibilityReport
}

export interface PreflightSettings {
  syncToggles?: Partial<SyncTypeToggles>
  excludedFolders?: readonly string[]
}

/** A file of a first upload. */
export interface AtomicUploadSource {
  path: string
  /** The file that it is read from; another one for a copy that a conflict leaves. */
  sourcePath?: string
  ordinal: number
  blobId: string
  pathFingerprint: string
  sourceCommitment: string
  sourceBytes: number
  expectedCiphertextBytes: number
}

/** A first upload under way, kept so that it can be resumed or taken back. */
export interface AtomicUploadRecord {
  protocol: 'initial_upload_v1'
  setupMode?: AtomicSetupMode
  /** "preparing" until the service has accepted it. */
  phase: 'preparing' | 'prepared'
  clientOperationId: string
  /** With it, any client can change the upload. */
  handleToken: string
  localDigest: string
  settingsDigest: string
  remoteDigest: string
  manifestSnapshotDigest: string
  itemManifestDigest: string
  affectedItems: AtomicUploadSource[]
  operationId?: string
  expiresAt?: number
}

/** Lets only this setup write to the cloud vault while its first run lasts. */
export interface FirstConnectExecution {
  token: string
  expectedManifestCursor: number
  expectedManifestSnapshotDigest: string
}

/** A first connection as it is stored. Windows get it without its secrets. */
export interface ConnectionSetupRecord extends ConnectionSetup {
  selectiveRecoveryGateRunId?: string
  selectiveRecoveryGateState?: 'binding_only' | 'prerequisite_complete'
  selectiveRecoveryCompletedRunId?: string
  convergenceEvidence?: ConvergenceEvidence
  atomicInitialUpload?: AtomicUploadRecord
  firstConnectExecution?: FirstConnectExecution
}

export interface ConnectionSetupInput {
  localPath: string
  remoteVaultId: string
  remoteVaultName: string
  mode: ConnectionMode
  createdDestination?: boolean
}

export interface PreflightInput extends PreflightSettings {
  transport: SyncServiceClient
  fs: FileApi
  /** With the cloud vault's id, files that are synced already are not downloaded to be compared. */
  db?: CallbackDb
  localPath: string
  remoteVaultId?: string
  vaultKey: Uint8Array
  signal?: AbortSignal
}
