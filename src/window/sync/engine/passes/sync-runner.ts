import { isKeptCopy } from '../apply/kept-copy-path.ts'
import { DISK_AWAY } from '../apply/vault-files.ts'
import type { JournalStatus, RunToken, SyncJournal } from '../journal/index.ts'
import { FoundationHttpError } from '../protocol/index.ts'
import { Delivery } from './delivery.ts'
import type { FolderKeys } from './folder-keys.ts'
import { type PatientRemote, TRANSFER_UNDERWAY } from './patient-remote.ts'
import { FILE_WAITS, PostponedItems, type WaitingFile } from './postponed-items.ts'
import type { ObservationResult, SyncPassResult } from './results.ts'

const SYNC_CYCLE_LIMITS = { receivePages: 10, publications: 100, applications: 100 } as const

/** After this time, received files wait for the next pass, so that the user's own notes are sent between large ones. */
const LONGEST_APPLYING_MS = 10_000

/** While many passes receive files, the folder is scanned only once in this time. */
const OBSERVATION_PAUSE_MS = 5000

/** Files that the service refuses are tried again after this time, even if nothing has changed there. */
const REFUSED_PAUSE_MS = 60_000

/** The journal stores this many operations in one transaction, and later settles them in one. */
const SENT_TOGETHER = 50

const MAX_REPORTED_APPLIED_PATHS = 500

/** After these errors, the service accepts no uploads for now, but everything else still works. */
const BLOCKED_UPLOAD_CODES = new Set(['quota_exceeded', 'storage_limit', 'staging_limit', 'subscription_required'])

/** Reasons to wait that say nothing about the service. */
const OWN_CODES = new Set([TRANSFER_UNDERWAY, DISK_AWAY])

/** The result for the next received change. */
export interface ApplyOutcome {
  outcome: 'idle' | 'waiting' | 'applied' | 'review'
  /** The changed item, unless there were several. */
  itemId?: string
  /** The sync paths of the changed files. */
  paths?: readonly string[]
  /** The number of applied changes, if there were several. */
  count?: number
  /** The paths among them that are new to this device. */
  newPaths?: readonly string[]
}

export interface SyncRunnerOptions {
  journal: SyncJournal
  transport: PatientRemote
  newId: () => string
  /** Applies the next change, or up to `most` files at once if they are new to this device. */
  applyNext(run: RunToken, most: number): Promise<ApplyOutcome>
  observe(run: RunToken): Promise<ObservationResult>
  /** Throws if the account or the folder has changed. */
  assertCurrent(): Promise<unknown>
  rejoin(run: RunToken): Promise<void>
  /** Returns the path of the item's file, or null if the item is no file. */
  pathOf(run: RunToken, itemId: string): Promise<string | null>
  folderKeys: Pick<FolderKeys, 'toSend' | 'waitingWith'>
}

const isHttpError = (error: unknown, code: string) => error instanceof FoundationHttpError && error.code === code

/** Runs one pass at a time. A pass receives, sends and applies changes and scans the folder, each up to a limit. */
export class SyncRunner {
  readonly #options: SyncRunnerOptions
  readonly #postponed = new PostponedItems()
  #active: Promise<SyncPassResult> | null = null
  #observedAt = -Infinity
  /** When refused files were last tried again, and the last received revision at that time. */
  #retried = { revision: -1, time: -Infinity }

  constructor(options: SyncRunnerOptions) {
    this.#options = options
  }

  /**
   * Runs a pass, and calls `onActivity` once there is something to do. With `force`, which means that the user asked
   * for it, postponed items are also tried again.
   */
  run(onActivity?: () => void, force = false): Promise<SyncPassResult> {
    if (force) {
      this.#postponed.retryAll()
      this.#retried.revision = -1
    }
    this.#active ??= this.#run(onActivity).finally(() => {
      this.#active = null
    })
    return this.#active
  }

  async #run(onActivity?: () => void): Promise<SyncPassResult> {
    await this.#options.assertCurrent()
    const run = await this.#options.journal.beginRun()
    this.#postponed.release(!this.#options.transport.underway)
    const refused = await this.#retryRefused(run)
    const observe = (token: RunToken) => {
      this.#observedAt = performance.now()
      return this.#options.observe(token)
    }
    const isObserved = performance.now() - this.#observedAt < OBSERVATION_PAUSE_MS
    const result = await new SyncPass({ ...this.#options, observe }, run, this.#postponed, isObserved, onActivity).run()
    return { ...result, waitingFile: result.waitingFile ?? refused }
  }

  /**
   * Tries refused files again after the cloud vault has changed, since their paths may be free now. Without a change, the
   * user has to know of a refused file, and it is tried from time to time.
   */
  async #retryRefused(run: RunToken): Promise<WaitingFile | undefined> {
    const { journal, pathOf } = this.#options
    const { attention, conflicts, received } = await journal.status()
    if (attention === conflicts) return undefined
    const { revision, time } = this.#retried
    if (received === revision && performance.now() - time < REFUSED_PAUSE_MS) {
      const itemId = await journal.refusedItem(run)
      return itemId === null ? undefined : { code: FILE_WAITS, path: await pathOf(run, itemId) }
    }
    this.#retried = { revision: received, time: performance.now() }
    await journal.retryOccupiedPaths(run)
    return undefined
  }
}

class SyncPass {
  readonly #options: SyncRunnerOptions
  readonly #run: RunToken
  readonly #delivery: Delivery
  readonly #postponed: PostponedItems
  readonly #isObserved: boolean
  readonly #attempted = new Set<string>()
  /** The postponed items, and those that wait with them. */
  #waiting: ReadonlySet<string> = new Set()
  readonly #start = Date.now()
  #onActivity: (() => void) | undefined
  #receivedPages = 0
  #sent = 0
  #applied = 0
  #reviews = 0
  #blockedCode: string | undefined
  #observation: ObservationResult | undefined
  #appliedPaths: Set<string> | null = new Set()
  readonly #keptCopies: string[] = []
  /** Whether this pass has to end, and leave the rest to the next one. */
  #stopped = false
  #rejoinedHistory = false
  #ranOutOfTime = false

  /** `isObserved` says that the folder was scanned a moment ago. */
  constructor(
    options: SyncRunnerOptions,
    run: RunToken,
    postponed: PostponedItems,
    isObserved: boolean,
    onActivity?: () => void,
  ) {
    this.#options = options
    this.#isObserved = isObserved
    this.#run = run
    this.#postponed = postponed
    this.#onActivity = onActivity
    this.#delivery = new Delivery(options)
  }

  async run(): Promise<SyncPassResult> {
    await this.#postpone()
    await this.#receive(true)
    if (this.#stopped) return this.#result()
    await this.#send(true)
    await this.#receive(false)
    await this.#applyAndObserve()
    const sent = this.#sent
    if (!this.#stopped) await this.#send(false)
    if (this.#sent > sent) {
      if (!this.#stopped) await this.#receive(true)
      await this.#applyAndObserve()
    }
    return this.#result()
  }

  async #applyAndObserve(): Promise<void> {
    if (!this.#stopped) await this.#apply()
    const isFull = this.#applied + this.#reviews >= SYNC_CYCLE_LIMITS.applications
    if (!this.#stopped && !(isFull && this.#isObserved)) await this.#observe()
  }

  async #result(): Promise<SyncPassResult> {
    await this.#fence()
    const journal = await this.#options.journal.status()
    await this.#fence()
    const observation = this.#observation
    if (!this.#stopped) this.#postponed.forgetTried(this.#start)
    const isDone =
      !this.#stopped && journal.caughtUp && observation && !observation.statePending && !observation.settling
    let state: SyncPassResult['state'] = isDone ? 'caught_up' : 'pending'
    if (this.#isHeldUp()) state = 'waiting'
    if (this.#blockedCode || journal.attention > 0) state = 'attention'
    return {
      state,
      isFull: this.#isFull(),
      blockedReason: this.#blockedCode ?? journal.blockedReason ?? undefined,
      receivedPages: this.#receivedPages,
      sent: this.#sent,
      applied: this.#applied + (observation?.projected ?? 0),
      reviews: this.#reviews,
      observation,
      journal,
      appliedPaths: this.#appliedPaths ? [...this.#appliedPaths] : undefined,
      keptCopies: this.#keptCopies,
      waitingFile: this.#postponed.failure() ?? undefined,
      transfer: this.#options.transport.underway ?? undefined,
    }
  }

  #isFull(): boolean {
    const { receivePages, publications, applications } = SYNC_CYCLE_LIMITS
    return (
      this.#ranOutOfTime ||
      this.#receivedPages >= receivePages ||
      this.#attempted.size >= publications ||
      this.#applied + this.#reviews >= applications
    )
  }

  /** Whether everything that is left waits for a postponed item. */
  #isHeldUp(): boolean {
    if (this.#stopped || !this.#postponed.isWaiting || !this.#observation) return false
    const { changed, projected = 0, settling = 0 } = this.#observation
    return this.#sent + this.#applied + this.#reviews + changed + projected + settling === 0
  }

  /** Postpones an item that failed, if the service still answers. Returns whether the pass can go on. */
  async #passOver(error: unknown): Promise<boolean> {
    if (!PostponedItems.concernsItem(error)) return false
    const { transport, pathOf } = this.#options
    if (!OWN_CODES.has(error.code)) {
      try {
        await transport.endpoint()
      } catch {
        return false
      }
    }
    this.#postponed.add(error, await pathOf(this.#run, error.itemId))
    await this.#postpone()
    return true
  }

  async #postpone(): Promise<void> {
    const { journal, folderKeys } = this.#options
    const ids = this.#postponed.ids()
    const others = this.#postponed.hasFolderKeys ? await folderKeys.waitingWith(this.#run, ids) : []
    this.#waiting = new Set([...ids, ...others])
    journal.postpone([...this.#waiting])
  }

  #notify(): void {
    this.#onActivity?.()
    this.#onActivity = undefined
  }

  async #fence(): Promise<void> {
    await this.#options.assertCurrent()
    await this.#options.journal.assertRun(this.#run)
  }

  async #status(): Promise<JournalStatus> {
    await this.#fence()
    return this.#options.journal.status()
  }

  async #receive(forced: boolean): Promise<void> {
    for (let asked = forced; this.#receivedPages < SYNC_CYCLE_LIMITS.receivePages; asked = false) {
      const { localPending, transfersPending, received, applied, observed, checked } = await this.#status()
      if (localPending > 0 || transfersPending > 0 || received > applied || observed > received) this.#notify()
      if (!asked && checked && received >= observed) return
      try {
        await this.#delivery.receive(this.#run)
      } catch (error) {
        if (!isHttpError(error, 'rejoin_required')) throw error
        await this.#rejoin()
        if (this.#stopped) return
      }
      this.#receivedPages += 1
    }
  }

  /**
   * Joins the service's new history. Operations without an answer are settled first, since this skips the changes that
   * they caused.
   */
  async #rejoin(): Promise<void> {
    this.#notify()
    await this.#send(true)
    if ((await this.#status()).transfersPending > 0 || this.#postponed.isWaiting) this.#stopped = true
    else await this.#options.rejoin(this.#run)
  }

  async #apply(): Promise<void> {
    const { received, applied } = await this.#status()
    if (received > applied) this.#notify()
    // More may have been received.
    await this.#postpone()
    const end = performance.now() + LONGEST_APPLYING_MS
    while (this.#applied + this.#reviews < SYNC_CYCLE_LIMITS.applications) {
      this.#ranOutOfTime = performance.now() > end
      if (this.#ranOutOfTime) return
      await this.#fence()
      const result = await this.#applyNext()
      if (!result) {
        if (this.#stopped) return
        continue
      }
      if (result.outcome === 'idle' || result.outcome === 'waiting') return
      if (result.outcome === 'review') this.#reviews += 1
      else this.#applied += result.count ?? 1
      this.#remember(result.paths ?? [])
      this.#keptCopies.push(...(result.newPaths ?? []).filter(isKeptCopy))
    }
  }

  /**
   * Applies the next change. Returns null if the caller should continue with another one, because the item was
   * postponed, or because the service no longer had the content and a checkpoint replaced it.
   */
  async #applyNext(): Promise<ApplyOutcome | null> {
    try {
      const left = SYNC_CYCLE_LIMITS.applications - this.#applied - this.#reviews
      return await this.#options.applyNext(this.#run, left)
    } catch (error) {
      if (await this.#passOver(error)) return null
      if (!isHttpError(error, 'history_retired') || this.#rejoinedHistory) throw error
      this.#rejoinedHistory = true
      if (this.#receivedPages >= SYNC_CYCLE_LIMITS.receivePages) {
        this.#stopped = true
        return null
      }
      await this.#rejoin()
      this.#receivedPages += 1
      return null
    }
  }

  #remember(paths: readonly string[]): void {
    for (const path of paths) this.#appliedPaths?.add(path)
    if (this.#appliedPaths && this.#appliedPaths.size > MAX_REPORTED_APPLIED_PATHS) this.#appliedPaths = null
  }

  async #send(pendingOnly: boolean): Promise<void> {
    const budget = SYNC_CYCLE_LIMITS.publications - this.#attempted.size
    if (budget <= 0) return
    const { journal, folderKeys } = this.#options
    const keys = await folderKeys.toSend(this.#run)
    const outgoing = await journal.outgoing(this.#run, budget, pendingOnly, keys)
    const due = outgoing.filter((itemId) => !this.#attempted.has(itemId))
    // What is sent together arrives in any order, and no locked file may arrive before the keys of its folder.
    const keysEnd = due.findLastIndex((itemId) => keys.has(itemId)) + 1
    if (keysEnd > 0) await this.#sendTogether(due.slice(0, keysEnd))
    const others = due.slice(keysEnd).filter((itemId) => !this.#waiting.has(itemId))
    for (let start = 0; start < others.length; start += SENT_TOGETHER) {
      await this.#sendTogether(others.slice(start, start + SENT_TOGETHER))
    }
  }

  async #sendTogether(itemIds: readonly string[]): Promise<void> {
    for (const itemId of itemIds) this.#attempted.add(itemId)
    this.#notify()
    await this.#fence()
    this.#sent += await this.#delivery.send(this.#run, itemIds, (itemId, error) => this.#sendingFailed(itemId, error))
  }

  async #sendingFailed(itemId: string, error: unknown): Promise<void> {
    if (!(error instanceof FoundationHttpError)) throw error
    error.itemId = itemId
    if (BLOCKED_UPLOAD_CODES.has(error.code)) this.#blockedCode ??= error.code
    else if (!(await this.#passOver(error))) throw error
  }

  /** Scans the folder, once the journal knows all changes of the service. Before that, it would refuse. */
  async #observe(): Promise<void> {
    const { checked, received, observed } = await this.#status()
    if (!checked || received < observed) return
    const observation = await this.#options.observe(this.#run)
    this.#observation = observation
    if (observation.changed > 0 || observation.statePending || observation.projected) this.#notify()
  }
}
