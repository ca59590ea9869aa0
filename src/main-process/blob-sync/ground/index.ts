export { contentHash } from './content-hash.ts'
export {
  buildEligibilityReport,
  createSyncEligibilityPolicy,
  createTrackedPathCheck,
  isReportableSkipReason,
  SYNC_MAX_FILE_BYTES,
  toSkipRecord,
  type SyncEligibilityPolicy,
} from './eligibility-policy.ts'
export { scanLocalVault } from './local-scan.ts'
export { migrateMovedSyncIdentities } from './moved-identities.ts'
export { loadNoteSyncMetadata } from './note-sync-metadata.ts'
export {
  decryptContent,
  decryptFileMetadata,
  downloadAndDecryptEntry,
  encryptFileMetadata,
  pickNewestRemoteEntry,
  RemoteManifestChangedError,
  wrappedDekOf,
  type RemoteEntryCandidate,
} from './remote-entries.ts'
export { remoteRenameApplies, type RemoteRenameApply } from './remote-rename-applies.ts'
export { pullStateEntities, pushStateEntities, seedStateSyncQueue } from './state-sync.ts'
export {
  clearSyncQueuePath,
  deleteSyncStateRow,
  diffLocalHashes,
  enqueueSyncQueue,
  getManifestCursor,
  getSyncStateRow,
  listQueuedPaths,
  listQueuedRenamePaths,
  markPendingUpload,
  moveSyncStateRow,
  pruneSyncQueue,
  setManifestCursor,
  upsertSyncStateRow,
  versionHead,
  noteDeletedBlobs,
  recallVersion,
  sendAgain,
} from './sync-state.ts'
export { listTrackedRows, type TrackedRow } from './tracked-rows.ts'
export type { LocalScanResult, LocalVaultFile, SkipRecord, SyncStateRow } from './types.ts'
