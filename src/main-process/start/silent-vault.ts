import { searchChannels } from '#shared/channels/search.ts'
import { settingsChannels } from '#shared/channels/settings.ts'
import { systemChannels } from '#shared/channels/system.ts'
import { windowsChannels } from '#shared/channels/windows.ts'
import { answersAtAll, isOnNetwork, untilAnswers, untilBack } from '../vault/files/index.ts'

/** Requests that read or write no file of the vault, besides those of whole subjects. */
const WITHOUT_VAULT = new Set([
  ...[searchChannels, settingsChannels, systemChannels, windowsChannels].flatMap((table) =>
    Object.values(table).map(({ channel }): string => channel),
  ),
  // Ends the access to the item at once. What it does with files waits by itself.
  'close-protected-path',
  'create-fresh-vault',
  'find-unsaved-text',
  'forget-unsaved-text',
  'get-index-queue-length',
  'keep-unsaved-text',
  'list-protected-sessions',
  'path-exists',
  'prepare-search',
  'runtime:can-be-vault',
  'runtime:give-memory-back',
  'runtime:store-vault-path',
  'select-folder',
  'semantic-search',
  'set-presenting',
  'show-confirm-dialog',
  'show-editor-context-menu',
  'show-tab-context-menu',
  'show-wikilink-context-menu',
  'stop-watching',
  'voice-recording-discard-pieces',
  'voice-recording-keep',
  'voice-recording-keep-piece',
  'voice-recording-save',
])
const WITHOUT_VAULT_AT_ALL = /^(bridge:|runtime:(db:|broadcast-)|calendar-(status|get-(today-)?events))/

/**
 * A call that hangs would stop the whole program, so requests for files of the vault wait until its disk answers. While
 * this disk is taken out, they wait, too. Returns null if the request can be answered now.
 */
export function untilVaultAnswers(channel: string, vault: string | null): Promise<unknown> | null {
  if (!vault || WITHOUT_VAULT.has(channel) || WITHOUT_VAULT_AT_ALL.test(channel)) return null
  const answer = untilAnswers(vault)
  return answer ? answer.then(() => untilBack(vault)) : untilBack(vault)
}

/** Asks the disk before the first request comes. That takes a moment, so local disks aren't asked. */
export async function findOutSilence(vault: string | null): Promise<void> {
  if (vault && isOnNetwork(vault)) await answersAtAll(vault)
}
