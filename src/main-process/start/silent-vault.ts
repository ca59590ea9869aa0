import { settingsChannels } from '#shared/channels/settings.ts'
import { systemChannels } from '#shared/channels/system.ts'
import { windowsChannels } from '#shared/channels/windows.ts'
import { answersAtAll, isOnNetwork, isSilent, realPaths } from '../vault/files/index.ts'

/** Requests that read or write no file of the vault, besides those of whole subjects. */
const WITHOUT_VAULT = new Set([
  ...[settingsChannels, systemChannels, windowsChannels].flatMap((table) =>
    Object.values(table).map(({ channel }): string => channel),
  ),
  'create-fresh-vault',
  'forget-unsaved-text',
  'keep-unsaved-text',
  'path-exists',
  'runtime:can-be-vault',
  'runtime:give-memory-back',
  'runtime:store-vault-path',
  'select-folder',
  'set-presenting',
  'show-confirm-dialog',
  'stop-watching',
])
const WITHOUT_VAULT_AT_ALL = /^(bridge:|runtime:(db:|broadcast-))/

/**
 * While the disk of the vault is silent, requests for its files wait: a single call that hangs would stop the whole
 * program. Returns nothing if the request can be answered now.
 */
export function untilVaultAnswers(channel: string, vault: string | null): Promise<unknown> | undefined {
  if (!vault || !isSilent(vault) || WITHOUT_VAULT.has(channel) || WITHOUT_VAULT_AT_ALL.test(channel)) return
  return realPaths([vault])
}

/** Asks the disk before the first request comes. That takes a moment, so local disks aren't asked. */
export async function findOutSilence(vault: string | null): Promise<void> {
  if (vault && isOnNetwork(vault)) await answersAtAll(vault)
}
