export { canonicalBase64Length, requireCanonicalBase64 } from './canonical-base64.ts'
export {
  parseChange,
  parseChangesPage,
  type ChangesPage,
  type DeleteChange,
  type ExpectedChanges,
  type PutChange,
  type SyncChange,
} from './changes.ts'
export {
  CHECKPOINT_PAGE_LIMIT,
  parseCheckpointPage,
  type CheckpointItem,
  type CheckpointPage,
  type ExpectedCheckpoint,
} from './checkpoint.ts'
export {
  createdVaultId,
  parseVaultCatalogue,
  parseVaultCreation,
  parseVaultCreationRequest,
  validateVaultName,
  type VaultCreation,
  type VaultCreationRequest,
  type VaultList,
  type VaultListEntry,
} from './cloud-vaults.ts'
export { INTEGRITY_PAGE_LIMIT, parseIntegrityPage, type IntegrityIssue, type IntegrityPage } from './integrity.ts'
export {
  canonicalRequestText,
  parseMutationRequest,
  parseReservation,
  type MutationRequest,
  type ObjectReference,
  type PutMutation,
  type Reservation,
} from './mutation-request.ts'
export {
  parseReceipt,
  type AcceptedReceipt,
  type OperationReceipt,
  type PendingOperation,
  type RejectedReceipt,
  type RejectionReason,
} from './operation-receipt.ts'
export { parseItemPathClaim, parsePathClaim, type PathClaim } from './path-claim.ts'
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
export { parseServiceDescriptor, parseServiceLimits, type ServiceDescriptor } from './service-descriptor.ts'
export { FoundationHttpError } from './http-error.ts'
export { type AccountBinding, type RequestOptions, type SyncCredential } from './sync-requests.ts'
export { VaultCatalogue } from './vault-catalogue.ts'
export { type ObjectRevision, VaultRemote, type VaultRemoteBinding } from './vault-remote.ts'
