import { forwardSlashPath, withoutClosingSlashes } from '#shared/paths/index.ts'
import { createKeyedQueues } from '../../serial-queue.ts'

export interface SyncBindingRef {
  /** Canonical. */
  localVaultPath: string
  remoteVaultId: string
}

/** What work under the lease holds, and passes on to work that it starts. */
export interface BindingLeaseToken {
  readonly key: string
  readonly token: symbol
}

/** Called before work on a folder begins. Throws if another engine uses the folder. */
export type EngineAdmissionHook = (pathKey: string) => Promise<{ release(): void | Promise<void> }>

export type SyncBindingLease = ReturnType<typeof createSyncBindingLease>

const bindingPathKey = ({ localVaultPath }: SyncBindingRef) => withoutClosingSlashes(forwardSlashPath(localVaultPath))

const bindingLeaseKey = (binding: SyncBindingRef) => `${bindingPathKey(binding)}\0${binding.remoteVaultId}`

/** Lets one operation at a time change a folder's files and sync state, in the order in which they came. */
export function createSyncBindingLease(admission?: EngineAdmissionHook) {
  /** One queue for each folder, which all bindings of the folder share. */
  const queues = createKeyedQueues()
  const activeTokens = new Map<string, symbol>()
  const children = new Map<symbol, Set<Promise<unknown>>>()

  function assertLease(binding: SyncBindingRef, lease: BindingLeaseToken): void {
    if (lease.key !== bindingLeaseKey(binding) || activeTokens.get(bindingPathKey(binding)) !== lease.token)
      throw new Error('The sync binding mutation lease does not match this operation.')
  }

  async function hold<Result>(
    binding: SyncBindingRef,
    work: (lease: BindingLeaseToken) => Result | Promise<Result>,
  ): Promise<Result> {
    const pathKey = bindingPathKey(binding)
    const token = Symbol('sync-binding-mutation')
    const admitted = await admission?.(pathKey)
    const nested = new Set<Promise<unknown>>()
    activeTokens.set(pathKey, token)
    children.set(token, nested)
    try {
      return await work({ key: bindingLeaseKey(binding), token })
    } finally {
      // Nested work may start more of it.
      while (nested.size > 0) await Promise.allSettled(nested)
      children.delete(token)
      activeTokens.delete(pathKey)
      await admitted?.release()
    }
  }

  function runExclusive<Result>(
    binding: SyncBindingRef,
    work: (lease: BindingLeaseToken) => Result | Promise<Result>,
  ): Promise<Result> {
    return queues.run(bindingPathKey(binding), () => hold(binding, work))
  }

  return {
    runExclusive,
    assertLease,

    /** Work of a lease's holder does not wait behind its holder; without a lease it waits its turn. */
    async withLease<Result>(
      binding: SyncBindingRef,
      lease: BindingLeaseToken | null | undefined,
      work: (lease: BindingLeaseToken) => Result | Promise<Result>,
    ): Promise<Result> {
      if (!lease) return runExclusive(binding, work)
      assertLease(binding, lease)
      const nested = children.get(lease.token)!
      const result = Promise.resolve().then(() => {
        assertLease(binding, lease)
        return work(lease)
      })
      nested.add(result)
      try {
        return await result
      } finally {
        nested.delete(result)
      }
    },

    /** Call this before any work begins, so that no work starts without the hook. */
    installAdmission(hook: EngineAdmissionHook): void {
      if (hook === admission) return
      if (admission || !queues.isIdle()) throw new Error('Sync engine admission is already in use.')
      admission = hook
    },
  }
}

/** The lease of this process. */
export const sharedBindingLease = createSyncBindingLease()
