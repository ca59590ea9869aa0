import { openJournalConnection } from '#shared/database/index.ts'
import { errorCode } from '#shared/result.ts'
import {
  FoundationBindingError,
  guardJournalCommand,
  REGISTRY_JOURNAL_ID,
  rootsOverlap,
  sameSyncRoot,
  validateBinding,
  validateSyncRoot,
  type RegistryEntry,
  type SyncBinding,
  type SyncRoot,
} from '#shared/sync/binding/index.ts'
import { inspectSyncRoot, PathLockCoordinator, type LockHandle } from '../../vault/files/index.ts'
import { removeDisplaced } from '../files/recovery-folder.ts'
import type { JournalJobs } from '../journals/journal-host.ts'
import { BindingRegistryStore } from './binding-registry-store.ts'

const refuse = (code: string): never => {
  throw new FoundationBindingError(code)
}

/** Two roots exclude each other when their paths overlap or they are one folder. */
const engineRootLockKeys = ({ canonicalPath, identity }: SyncRoot) => [
  canonicalPath,
  `/.yorv-engine-root-identity/${encodeURIComponent(identity)}`,
]

/** Holds the registry, and decides which of the two sync engines may work on a folder. */
export async function openEngineOwner(journals: JournalJobs) {
  const lease = await journals.open(REGISTRY_JOURNAL_ID)
  const connection = openJournalConnection(
    { call: (command) => journals.call(lease, command), close: () => journals.release(lease) },
    guardJournalCommand,
  )
  let store: BindingRegistryStore
  try {
    store = await BindingRegistryStore.open(connection.db)
  } catch (error) {
    await connection.close()
    throw error
  }
  const gate = new PathLockCoordinator()

  async function enter(root: SyncRoot, signal?: AbortSignal): Promise<LockHandle> {
    const lock = await gate.acquire(engineRootLockKeys(root), true, signal)
    try {
      if (signal?.aborted || !sameSyncRoot(await inspectSyncRoot(root.canonicalPath), root)) refuse('root-changed')
      return lock
    } catch (error) {
      lock.release()
      throw error
    }
  }

  async function allocate(binding: SyncBinding, root: SyncRoot, signal: AbortSignal): Promise<RegistryEntry> {
    const lock = await enter(root, signal)
    try {
      if (signal.aborted) refuse('registry-handle-closed')
      return await store.allocate(binding, root)
    } finally {
      lock.release()
    }
  }

  async function retire(bindingId: string): Promise<void> {
    const entry = await store.find(bindingId)
    await store.retire(bindingId)
    await removeDisplaced(entry!.root.canonicalPath, bindingId).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') console.warn('[foundation] Displaced files stay in the vault:', error)
    })
  }

  return {
    /** Admits the other engine to a folder, unless it is bound here. */
    async acquireLegacy(path: string): Promise<LockHandle> {
      const root = validateSyncRoot(await inspectSyncRoot(path))
      const lock = await enter(root)
      try {
        if ((await store.list()).some((entry) => rootsOverlap(entry.root, root))) refuse('foundation-owns-root')
        return lock
      } catch (error) {
        lock.release()
        throw error
      }
    },

    /** Results that come after the handle was closed are ignored. */
    openRegistry() {
      const open = new AbortController()
      const operations = new Set<Promise<unknown>>()
      const assertOpen = () => open.signal.aborted && refuse('registry-handle-closed')

      async function run<Result>(work: () => Promise<Result>): Promise<Result> {
        assertOpen()
        const operation = work()
        operations.add(operation)
        try {
          const result = await operation
          assertOpen()
          return result
        } finally {
          operations.delete(operation)
        }
      }

      return {
        catalogue: {
          list: () => run(() => store.list()),
          find: (bindingId: string) => run(() => store.find(bindingId)),
          markReady: (bindingId: string) => run(() => store.markReady(bindingId)),
          retire: (bindingId: string) => run(() => retire(bindingId)),
          allocate: (binding: SyncBinding, root: SyncRoot) =>
            run(async () => allocate(validateBinding(binding), validateSyncRoot(root), open.signal)),
        },
        async close(): Promise<void> {
          open.abort()
          await Promise.allSettled(operations)
        },
      }
    },

    close: () => connection.close(),
  }
}

export type EngineOwner = Awaited<ReturnType<typeof openEngineOwner>>
export type EngineRegistry = ReturnType<EngineOwner['openRegistry']>
