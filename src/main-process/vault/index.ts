export { createVaultSubject, type VaultServices } from './subject.ts'
