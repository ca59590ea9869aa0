export { canonicalBase64Length, requireCanonicalBase64 } from './canonical-base64.ts'
export { parseChangesPage, type ChangesPage, type PutChange, type SyncChange } from './changes.ts'
export { CHECKPOINT_PAGE_LIMIT, parseCheckpointPage, type CheckpointItem } from './checkpoint.ts'
export {
  createdVaultId,
  parseVaultCatalogue,
  parseVaultCreation,
  parseVaultCreationRequest,
  validateVaultName,
  type VaultCreation,
  type VaultCreationRequest,
  type VaultListEntry,
} from './cloud-vaults.ts'
export { INTEGRITY_PAGE_LIMIT, parseIntegrityPage, type IntegrityIssue } from './integrity.ts'
export {
  canonicalRequestText,
  parseMutationRequest,
  parseReservation,
  type MutationRequest,
} from './mutation-request.ts'
export { parseReceipt, type OperationReceipt, type RejectionReason } from './operation-receipt.ts'
export { parsePathClaim, type PathClaim } from './path-claim.ts'
export {
  ENGINE_LIMITS,
  hasExactFields,
  isIntegerIn,
  isSameScope,
  isSha256Hex,
  MAX_INTEGER,
  requireLimits,
  SYNC_PROTOCOL_ID,
  type ItemType,
  type ProtocolLimits,
} from './rules.ts'
export { parseServiceDescriptor, type ServiceDescriptor } from './service-descriptor.ts'
export { FoundationHttpError } from './http-error.ts'
export { type AccountBinding, type RequestOptions, type SyncCredential } from './sync-requests.ts'
export { VaultCatalogue } from './vault-catalogue.ts'
export { type ObjectRevision, SHARING_BYTES, VaultRemote } from './vault-remote.ts'
