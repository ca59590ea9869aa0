export { createWeeklyVaultBackup } from './create-weekly-vault-backup.ts'
export { sharedVaultOperationRunner } from './vault-operation-runner.ts'
