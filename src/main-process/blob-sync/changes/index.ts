export {
  DELETED_WRITE_MARKER,
  pullOperationId,
  quarantinePath,
  readLocalPathState,
  recordPullOperationCommit,
  sameFileState,
  SyncPullRecoveryRequiredError,
} from './local-mutations.ts'
