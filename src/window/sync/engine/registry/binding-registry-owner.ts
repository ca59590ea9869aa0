import {
  bindingConflict,
  FoundationBindingError,
  isMovedRoot,
  sameSyncRoot,
  validateBinding,
  validateSyncRoot,
  type RegistryEntry,
  type SyncBinding,
  type SyncRoot,
} from '#shared/sync/binding/index.ts'
import type { AccountContext } from '../account/index.ts'
import { SyncJournal } from '../journal/index.ts'
import type { FoundationPlatform, JournalConnection, RegistryCatalogue, RegistryHandle } from '../platform/index.ts'
import type { ProtocolLimits } from '../protocol/index.ts'

export interface RegistryPlatform extends Pick<FoundationPlatform, 'openDatabase' | 'openRegistry' | 'inspectRoot'> {
  /** The unlocked account, or null. */
  account(): AccountContext | null
}

/** The journal of a connected folder, open for work. */
export interface BindingJournalHandle {
  allocation: RegistryEntry
  journal: SyncJournal
  /** Closes the handle and throws if the account or the folder has changed. */
  assertCurrent(): Promise<void>
  close(): Promise<void>
}

/**
 * A run checks the folder at each step, so the result is used again for this long. The main process also checks the
 * folder at every file operation.
 */
export const INSPECTION_HOLDS_MS = 200

const refuse = (code: string): never => {
  throw new FoundationBindingError(code)
}

/** Manages this device's bindings and their journals, which stay open while the account is unlocked. */
export class BindingRegistryOwner {
  readonly #platform: RegistryPlatform
  readonly #limits: ProtocolLimits
  readonly #registry: RegistryHandle
  /** The open journals with the ids of their bindings. */
  readonly #connections = new Map<JournalConnection, string>()
  readonly #operations = new Set<Promise<unknown>>()
  #closing: Promise<void> | null = null

  private constructor(platform: RegistryPlatform, limits: ProtocolLimits, registry: RegistryHandle) {
    this.#platform = platform
    this.#limits = { ...limits }
    this.#registry = registry
  }

  static async open(platform: RegistryPlatform, limits: ProtocolLimits): Promise<BindingRegistryOwner> {
    return new BindingRegistryOwner(platform, limits, await platform.openRegistry())
  }

  get catalogue(): RegistryCatalogue {
    return this.#registry.catalogue
  }

  /** Binds the folder. A second call completes an interrupted one. */
  async prepare(given: SyncBinding, folder: string, expectedRoot?: SyncRoot): Promise<RegistryEntry> {
    const binding = validateBinding(given)
    const expected = expectedRoot && validateSyncRoot(expectedRoot)
    return this.#track(async () => {
      const context = this.#account(binding)
      const root = await this.#inspect(folder)
      if (expected && !sameSyncRoot(expected, root)) refuse('root-changed')
      await this.#makeRoom(binding, root)
      this.#account(binding, context)
      return this.#initialize(await this.catalogue.allocate(binding, root), context)
    })
  }

  /** Returns which of the bindings belongs to the folder, even if the folder was renamed or moved since. */
  findFor(entries: readonly RegistryEntry[], root: SyncRoot): Promise<RegistryEntry | null> {
    return this.#track(async () => {
      const known = entries.find((entry) => sameSyncRoot(entry.root, root))
      const moved = known ? undefined : entries.find((entry) => isMovedRoot(entry.root, root))
      return known ?? (moved && !(await this.#isInPlace(moved.root)) ? moved : null)
    })
  }

  /**
   * Completes a binding whose journal was never finished. Stores where its folder is now, and the disk's current number.
   */
  recover(bindingId: string, folder: string): Promise<RegistryEntry> {
    return this.#track(async () => {
      const entry = (await this.catalogue.find(bindingId)) ?? refuse('binding-not-found')
      const context = this.#account(entry.binding)
      const root = await this.#inspect(folder)
      if (isMovedRoot(entry.root, root)) await this.#makeRoom(entry.binding, root)
      return this.#initialize(await this.catalogue.allocate(entry.binding, root), context)
    })
  }

  openJournal(bindingId: string): Promise<BindingJournalHandle> {
    return this.#track(async () => {
      const entry = await this.catalogue.find(bindingId)
      if (entry?.state !== 'ready') return refuse('binding-not-ready')
      const context = this.#account(entry.binding)
      await this.#assertCurrent(entry, context)
      const connection = await this.#connect(bindingId)
      try {
        const journal = await SyncJournal.open(connection.db, entry.binding, this.#limits)
        await this.#assertCurrent(entry, context)
        return this.#handleOf(entry, context, connection, journal)
      } catch (error) {
        await this.#release(connection)
        throw error
      }
    })
  }

  /**
   * Frees the folder and keeps its journal. The binding may belong to another account, since the folder would otherwise
   * stay bound for ever if that account were lost.
   */
  retire(bindingId: string): Promise<void> {
    return this.#track(async () => {
      const entry = (await this.catalogue.find(bindingId)) ?? refuse('binding-not-found')
      if (!this.#platform.account()) refuse('account-changed')
      if ([...this.#connections.values()].includes(entry.binding.bindingId)) refuse('binding-in-use')
      await this.catalogue.retire(bindingId)
    })
  }

  /** Closes everything. Running work fails at its next step. */
  close(): Promise<void> {
    this.#closing ??= this.#close()
    return this.#closing
  }

  async #close(): Promise<void> {
    const releases = Array.from(this.#connections.keys(), (connection) => this.#release(connection))
    const outcomes = await Promise.allSettled([...releases, this.#registry.close()])
    await Promise.allSettled(this.#operations)
    const isClosed = outcomes.every(({ status }) => status === 'fulfilled') && this.#connections.size === 0
    if (!isClosed) refuse('native-close-failed')
  }

  /**
   * Retires bindings that block the folder or the cloud vault although their own folder was moved or deleted, since
   * nobody can open that folder any more to free them. A binding of this very path is shown to the user instead.
   */
  async #makeRoom(binding: SyncBinding, root: SyncRoot): Promise<void> {
    for (const entry of await this.catalogue.list()) {
      const conflict = entry.binding.bindingId === binding.bindingId ? null : bindingConflict(entry, binding, root)
      if (!conflict) continue
      const isElsewhere = entry.root.canonicalPath !== root.canonicalPath
      // The main process would also refuse this, but without the reason.
      if (!isElsewhere || (await this.#isInPlace(entry.root))) refuse(conflict)
      await this.catalogue.retire(entry.binding.bindingId)
    }
  }

  async #isInPlace(root: SyncRoot): Promise<boolean> {
    try {
      return sameSyncRoot(await this.#inspect(root.canonicalPath), root)
    } catch {
      this.#assertOpen()
      return false
    }
  }

  #handleOf(
    allocation: RegistryEntry,
    context: AccountContext,
    connection: JournalConnection,
    journal: SyncJournal,
  ): BindingJournalHandle {
    let closing: Promise<void> | null = null
    const close = () => (closing ??= this.#release(connection))
    let inspectedAt = -Infinity
    const assertOpen = () => closing && refuse('lease-closed')
    const assertCurrent = async () => {
      try {
        assertOpen()
        const now = performance.now()
        if (now - inspectedAt < INSPECTION_HOLDS_MS) {
          this.#account(allocation.binding, context)
          return
        }
        await this.#assertCurrent(allocation, context)
        inspectedAt = now
        assertOpen()
      } catch (error) {
        await close().catch(() => {})
        throw error
      }
    }
    return { allocation, journal, assertCurrent, close }
  }

  /** Can be repeated after an interruption at any point. */
  async #initialize(entry: RegistryEntry, context: AccountContext): Promise<RegistryEntry> {
    await this.#assertCurrent(entry, context)
    if (entry.state === 'ready') return entry
    const connection = await this.#connect(entry.binding.bindingId)
    try {
      const journal = await SyncJournal.open(connection.db, entry.binding, this.#limits)
      await journal.setPaused(true)
      await this.#assertCurrent(entry, context)
      return await this.catalogue.markReady(entry.binding.bindingId)
    } finally {
      await this.#release(connection)
    }
  }

  async #connect(bindingId: string): Promise<JournalConnection> {
    this.#assertOpen()
    const connection = await this.#platform.openDatabase(bindingId)
    if (this.#closing) {
      await connection.close()
      refuse('owner-closed')
    }
    this.#connections.set(connection, bindingId)
    return connection
  }

  async #release(connection: JournalConnection): Promise<void> {
    await connection.close()
    this.#connections.delete(connection)
  }

  #assertOpen(): void {
    if (this.#closing) refuse('owner-closed')
  }

  #account({ accountId, serverOrigin }: SyncBinding, expected?: AccountContext): AccountContext {
    this.#assertOpen()
    const context = this.#platform.account()
    const isSame =
      context?.accountId === accountId &&
      context.serverOrigin === serverOrigin &&
      (!expected || context.generation === expected.generation)
    return isSame ? { ...context } : refuse('account-changed')
  }

  async #inspect(folder: string): Promise<SyncRoot> {
    this.#assertOpen()
    const root = validateSyncRoot(await this.#platform.inspectRoot(folder))
    this.#assertOpen()
    return root
  }

  async #assertCurrent({ binding, root }: RegistryEntry, context: AccountContext): Promise<void> {
    this.#account(binding, context)
    if (!sameSyncRoot(await this.#inspect(root.canonicalPath), root)) refuse('root-changed')
    // The account may have changed while the folder was checked.
    this.#account(binding, context)
  }

  #track<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#closing) return Promise.reject(new FoundationBindingError('owner-closed'))
    const operation = work()
    this.#operations.add(operation)
    const forget = () => void this.#operations.delete(operation)
    operation.then(forget, forget)
    return operation
  }
}
