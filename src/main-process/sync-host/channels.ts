import type { RequestName } from '#shared/channels'
import type { Context } from '../start/context.ts'
import { inspectSyncRoot } from '../vault/files/index.ts'

/** What a channel's callers know its failures by. */
const FAILURES: Partial<Record<RequestName, string>> = {
  'foundation:journal:open': 'journal_native_operation_failed',
  'foundation:journal:call': 'journal_native_operation_failed',
  'foundation:registry:open': 'registry_native_operation_failed',
  'foundation:registry:call': 'registry_native_operation_failed',
  'foundation:files:open': 'file_native_operation_failed',
  'foundation:files:call': 'file_native_operation_failed',
  'foundation:files:begin': 'file_native_operation_failed',
  'foundation:files:end': 'file_native_operation_failed',
  'foundation:secret:write': 'secure_storage_unavailable',
  'foundation:note:call': 'Sync note: unavailable',
  'foundation:app-move:call': 'Sync app move: unavailable',
  'foundation:attachment:call': 'Sync attachment: unavailable',
  'foundation:record:call': 'Sync record: unavailable',
}

/** Stands where the host of the window's sync engine will: no journal opens and no account is stored. */
export function registerFoundationHost({ channels, getMainPage }: Pick<Context, 'channels' | 'getMainPage'>): void {
  for (const [channel, failure] of Object.entries(FAILURES)) {
    channels.handle(channel as 'foundation:journal:open', () => {
      throw new Error(failure)
    })
  }
  channels.handle('foundation:journal:close', () => undefined)
  channels.handle('foundation:registry:close', () => undefined)
  channels.handle('foundation:files:close', () => undefined)
  channels.handle('foundation:secret:read', () => null)
  channels.handle('foundation:secret:remove', () => undefined)
  channels.handle('foundation:root:inspect', async (page, path) => {
    if (page !== getMainPage()) throw new Error('journal_native_operation_failed')
    return inspectSyncRoot(path)
  })
}
