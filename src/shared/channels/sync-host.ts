import type { JournalCommand } from '../database/index.ts'
import type { FileCommand, RegistryCommand, RegistryEntry, SyncRoot } from '../sync/binding/index.ts'
import { request } from './define.ts'

/**
 * What the window's sync engine gets from the main process. Leases, handles and accesses are UUIDs; they belong to the
 * page that opened them, and end with it.
 */
export const syncHostChannels = {
  foundationRegistryOpen: request<() => string>()('foundation:registry:open'),
  foundationRegistryCall:
    request<(handle: string, command: RegistryCommand) => RegistryEntry | RegistryEntry[] | null>()(
      'foundation:registry:call',
    ),
  foundationRegistryClose: request<(handle: string) => void>()('foundation:registry:close'),
  /** The identity names the journal; only one lease of it can be open. */
  foundationJournalOpen: request<(identity: string) => string>()('foundation:journal:open'),
  foundationJournalCall: request<(lease: string, command: JournalCommand) => unknown>()('foundation:journal:call'),
  foundationJournalClose: request<(lease: string) => void>()('foundation:journal:close'),
  foundationFilesOpen: request<(root: SyncRoot) => string>()('foundation:files:open'),
  foundationFilesCall:
    request<(lease: string, command: FileCommand, access?: string) => unknown>()('foundation:files:call'),
  /** Waits until no other job works in the folder, and keeps all others out until `foundationFilesEnd`. */
  foundationFilesBegin: request<(lease: string) => string>()('foundation:files:begin'),
  foundationFilesEnd: request<(lease: string, access: string) => void>()('foundation:files:end'),
  foundationFilesClose: request<(lease: string) => void>()('foundation:files:close'),
  foundationRootInspect: request<(path: string) => SyncRoot>()('foundation:root:inspect'),
  foundationSecretRead: request<() => string | null>()('foundation:secret:read'),
  foundationSecretWrite: request<(secret: string) => void>()('foundation:secret:write'),
  foundationSecretRemove: request<() => void>()('foundation:secret:remove'),
}
