export {
  DELETED_WRITE_MARKER,
  pullOperationId,
  quarantinePath,
  readLocalPathState,
  recordPullOperationCommit,
  sameFileState,
  SyncPullRecoveryRequiredError,
} from './local-mutations.ts'
export type {
  HoldVaultFiles,
  RecoveryEntry,
  RecoveryGate,
  RecoveryOutcome,
  SelectiveRecoveryJournal,
  StagedWriteRequest,
  StagePulledWrite,
} from './types.ts'
