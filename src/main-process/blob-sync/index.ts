export { registerSyncService } from './channels.ts'
export {
  protectionReplacementIntents,
  recordProtectionReplacement,
  type ProtectionReplacementIntent,
} from './protection-replacements.ts'
export { renameIntentStore, withRenameIntent, type RenameIntent } from './rename-intents.ts'
export {
  connectedVaultId,
  parseVaultConnections,
  VAULT_CONNECTIONS_KEY,
  type VaultConnections,
  type VaultConnectionsEvidence,
} from './vault-connections.ts'
