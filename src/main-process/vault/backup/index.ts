export { BACKUP_FOLDER, isBackup } from './backup-names.ts'
export { createWeeklyVaultBackup } from './create-weekly-vault-backup.ts'
export { sharedVaultOperationRunner } from './vault-operation-runner.ts'
