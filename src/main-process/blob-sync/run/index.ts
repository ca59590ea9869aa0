export { deletionDecisionStore, type DeletionDecisionGroup } from './deletion-decisions.ts'
export { runVaultSync } from './run-vault-sync.ts'
