export { applyPullPlan } from './apply-pull-plan.ts'
export { createDeletedFiles } from './deleted-files.ts'
export { copyNeededKeys, filesNeedingKeys, missingKeys } from './folder-keys.ts'
export { holdVaultFiles } from './hold-vault-files.ts'
export {
  DELETED_WRITE_MARKER,
  makeChange,
  orRequireRecovery,
  pullOperationId,
  quarantinePath,
  readLocalPathState,
  recordPullOperationCommit,
  sameFileState,
  skipRefused,
  SyncPullRecoveryRequiredError,
} from './local-mutations.ts'
export { createRecoveryGate } from './recovery-gate.ts'
export { createSelectiveRecoveryJournal } from './recovery-journal.ts'
export { createSelectiveRecoveryStore } from './recovery-store.ts'
export { stagePulledWrite } from './staged-write.ts'
export type { RecoveryEntry, RecoveryGate, SelectiveRecoveryJournal } from './types.ts'
export { createWholeTreeRecovery } from './whole-tree-recovery.ts'
