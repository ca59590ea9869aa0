export { deletionDecisionStore } from './deletion-decisions.ts'
export { runVaultSync } from './run-vault-sync.ts'
