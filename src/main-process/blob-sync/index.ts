export { registerSyncService } from './channels.ts'
export { protectionReplacementIntents, recordProtectionReplacement } from './protection-replacements.ts'

export { withRenameIntent } from './rename-intents.ts'
export { connectedVaultId, VAULT_CONNECTIONS_KEY } from './vault-connections.ts'
