import { findAppBridge } from '#core/runtime/index.ts'
import type { AppBridge } from '#shared/channels/index.ts'
import { openJournalConnection } from '#shared/database/index.ts'
import {
  FoundationBindingError,
  guardJournalCommand,
  isUuidV4,
  ROOT_UNAVAILABLE,
  validateBinding,
  validateSyncRoot,
  type RegistryCommand,
  type RegistryEntry,
  type SyncRoot,
} from '#shared/sync/binding/index.ts'
import type { JournalConnection, RegistryHandle } from './types.ts'

/** Looked up at each use: without a main process the engine fails instead of the window. */
export function requireBridge(failure: string): AppBridge {
  const bridge = findAppBridge()
  if (!bridge) throw new Error(failure)
  return bridge as AppBridge
}

const UNAVAILABLE = 'journal_platform_unavailable'

export async function openDatabase(identity: string): Promise<JournalConnection> {
  const bridge = requireBridge(UNAVAILABLE)
  if (!isUuidV4(identity)) throw new Error('journal_invalid_identity')
  const lease = await bridge.foundationJournalOpen(identity)
  if (!isUuidV4(lease)) throw new Error('journal_invalid_lease')
  return openJournalConnection(
    {
      call: (command) => bridge.foundationJournalCall(lease, command),
      close: () => bridge.foundationJournalClose(lease),
    },
    guardJournalCommand,
  )
}

export async function openRegistry(): Promise<RegistryHandle> {
  const bridge = requireBridge(UNAVAILABLE)
  const handle = await bridge.foundationRegistryOpen()
  if (!isUuidV4(handle)) throw new Error('registry_invalid_lease')
  let closing: Promise<void> | null = null

  async function call(command: RegistryCommand): Promise<unknown> {
    if (closing) throw new Error('registry_handle_closed')
    const answer = await bridge.foundationRegistryCall(handle, command)
    if (closing) throw new Error('registry_handle_closed')
    return answer
  }

  return {
    catalogue: {
      list: async () => (await call({ kind: 'list' })) as RegistryEntry[],
      find: async (bindingId) => (await call({ kind: 'find', bindingId })) as RegistryEntry | null,
      markReady: async (bindingId) => (await call({ kind: 'ready', bindingId })) as RegistryEntry,
      retire: async (bindingId) => void (await call({ kind: 'retire', bindingId })),
      allocate: async (binding, root) =>
        (await call({
          kind: 'allocate',
          binding: validateBinding(binding),
          root: validateSyncRoot(root),
        })) as RegistryEntry,
    },
    close: () => (closing ??= bridge.foundationRegistryClose(handle)),
  }
}

/** Its only failure is that there is no such folder, for example because its disk was unplugged. */
export async function inspectRoot(path: string): Promise<SyncRoot> {
  const bridge = requireBridge(UNAVAILABLE)
  try {
    return await bridge.foundationRootInspect(path)
  } catch (error) {
    console.warn('[foundation] The folder cannot be opened:', error)
    throw new FoundationBindingError(ROOT_UNAVAILABLE)
  }
}
