export { ACCOUNT_GATE_SCHEMA } from './account-gate-schema.ts'
export {
  codedError,
  FoundationAccountError,
  FoundationAppMoveError,
  FoundationBindingError,
  FoundationError,
  FoundationProtocolError,
  ROOT_UNAVAILABLE,
} from './errors.ts'
export {
  FILE_REQUEST_FAILED,
  FOLDER_TOO_LARGE,
  FOUNDATION_FILE_LIMITS,
  RECOVERY_FOLDER_PATTERN,
  type FileCommand,
  type WireFileInfo,
} from './files.ts'
export { guardJournalCommand } from './journal-commands.ts'
export { ACCOUNT_GATE_JOURNAL_ID, REGISTRY_JOURNAL_ID } from './journal-identities.ts'
export {
  isUuidV4,
  requireExactFields,
  requireIntegerInRange,
  requireUuidV4,
  requireVaultId,
} from './protocol-values.ts'
export {
  REGISTRY_MIGRATION_V1_V2,
  REGISTRY_SCHEMA,
  REGISTRY_SCHEMA_VERSION,
  REGISTRY_TABLES,
} from './registry-schema.ts'
export { mapStorageError, SECURE_STORAGE_TEXT } from './storage-error.ts'
export {
  bindingConflict,
  isMovedRoot,
  isServerOrigin,
  rootsOverlap,
  sameSyncRoot,
  validateBinding,
  validateSyncRoot,
  validateSyncScope,
  type RegistryCommand,
  type RegistryEntry,
  type SyncBinding,
  type SyncRoot,
  type SyncScope,
} from './sync-binding.ts'
