export { createWeeklyVaultBackup, type VaultBackupOptions } from './create-weekly-vault-backup.ts'
export { sharedVaultOperationRunner, VaultOperationRunner, type VaultOperation } from './vault-operation-runner.ts'
