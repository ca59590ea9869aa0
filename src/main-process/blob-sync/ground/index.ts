export { contentHash } from './content-hash.ts'
export {
  buildEligibilityReport,
  createSyncEligibilityPolicy,
  createTrackedPathCheck,
  isReportableSkipReason,
  isScanIncompleteReason,
  SYNC_MAX_FILE_BYTES,
  toSkipRecord,
  type SyncEligibilityPolicy,
} from './eligibility-policy.ts'
export { scanLocalVault } from './local-scan.ts'
export { migrateMovedSyncIdentities, type MovedIdentities } from './moved-identities.ts'
export { loadNoteSyncMetadata } from './note-sync-metadata.ts'
export {
  decryptContent,
  decryptEntry,
  decryptFileMetadata,
  downloadAndDecryptEntry,
  encryptFileMetadata,
  pickNewestRemoteEntry,
  RemoteManifestChangedError,
  wrappedDekOf,
  type DownloadedEntry,
  type RemoteEntryCandidate,
} from './remote-entries.ts'
export {
  remoteRenameApplies,
  SyncRemoteRenameApplyCorruptionError,
  type RemoteRenameApply,
} from './remote-rename-applies.ts'
export {
  pullStateEntities,
  pushStateEntities,
  seedStateSyncQueue,
  type PulledState,
  type StateSyncContext,
} from './state-sync.ts'
export {
  buildSyncStateUpsert,
  clearSyncQueuePath,
  deleteSyncStateRow,
  diffLocalHashes,
  enqueueSyncQueue,
  getManifestCursor,
  getSyncStateRow,
  listQueuedRenamePaths,
  markPendingUpload,
  moveSyncStateRow,
  pruneSyncQueue,
  readWrappedDek,
  setManifestCursor,
  upsertSyncStateRow,
} from './sync-state.ts'
export type {
  EligibilityReport,
  EligibilityVerdict,
  IncompleteSubtree,
  LocalScanResult,
  LocalVaultFile,
  SkipReason,
  SkipRecord,
  SyncStateRow,
} from './types.ts'
