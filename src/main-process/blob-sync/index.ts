export { SyncBlobIdLookup } from './blob-id-lookup.ts'
export { registerSyncService } from './channels.ts'
export {
  protectionReplacementIntents,
  recordProtectionReplacement,
  type ProtectionReplacementIntent,
} from './protection-replacements.ts'
export { type RenameIntent, SyncRenameIntentCorruptionError } from './rename-intent.ts'
export { renameIntentStore, withRenameIntent } from './rename-intents.ts'
export {
  connectedVaultId,
  parseVaultConnections,
  VAULT_CONNECTIONS_KEY,
  type VaultConnections,
  type VaultConnectionsEvidence,
} from './vault-connections.ts'
