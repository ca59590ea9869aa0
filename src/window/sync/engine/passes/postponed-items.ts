import { isProtectionManifestPath } from '#shared/paths/index.ts'
import { FoundationHttpError } from '../protocol/index.ts'
import { TRANSFER_UNDERWAY } from './patient-remote.ts'

const FIRST_WAIT_MS = 4000
const LONGEST_WAIT_MS = 10 * 60_000
/** When the connection is free again, only this many items are tried at once. */
const TRIED_AT_ONCE = 10

/** Failures that are about the account, the cloud vault or the pass. */
const GENERAL_CODES = new Set([
  'auth',
  'binding_changed',
  'blocked',
  'credentials_changed',
  'history_retired',
  'rejoin_required',
  'request_aborted',
  'service_capacity',
])

/** Errors of a single file about which the user can do something. */
const TELLING_CODES = new Set(['candidate_unavailable', 'object_unavailable', 'referenced_object_missing'])

export const FILE_WAITS = 'file-waits'

export interface WaitingFile {
  /** Why it waits; a code. */
  code: string
  path: string | null
}

interface Postponed extends WaitingFile {
  failures: number
  until: number
}

/** Items that a failure or a long transfer keeps waiting while all others go on. */
export class PostponedItems {
  readonly #failed = new Map<string, Postponed>()
  /** Their paths, in the order of their coming. */
  readonly #queued = new Map<string, string | null>()

  /** Whether the failure may concern this item alone. */
  static concernsItem(error: unknown): error is FoundationHttpError & { itemId: string } {
    if (!(error instanceof FoundationHttpError) || error.itemId === null) return false
    return error.retryAfterMs === null && !GENERAL_CODES.has(error.code)
  }

  add({ itemId, code }: FoundationHttpError & { itemId: string }, path: string | null): void {
    if (code === TRANSFER_UNDERWAY) {
      this.#queued.set(itemId, path)
      return
    }
    const failures = (this.#failed.get(itemId)?.failures ?? 0) + 1
    const wait = Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** (failures - 1))
    const shown = TELLING_CODES.has(code) ? code : FILE_WAITS
    this.#failed.set(itemId, { code: shown, path, failures, until: Date.now() + wait })
  }

  /**
   * Call this after a complete pass. Items that could be tried since its start, and have not failed again, are done or
   * no longer needed.
   */
  forgetTried(start: number): void {
    for (const [itemId, { until }] of this.#failed) if (until <= start) this.#failed.delete(itemId)
  }

  get isWaiting(): boolean {
    return this.ids().length > 0
  }

  /** Whether the keys of a protected folder are among the items. */
  get hasFolderKeys(): boolean {
    const paths = [...Array.from(this.#failed.values(), ({ path }) => path), ...this.#queued.values()]
    return paths.some((path) => path !== null && isProtectionManifestPath(path))
  }

  retryAll(): void {
    for (const item of this.#failed.values()) item.until = 0
  }

  /** Lets those go that may try again. */
  release(isLineFree: boolean): void {
    if (isLineFree) for (const itemId of [...this.#queued.keys()].slice(0, TRIED_AT_ONCE)) this.#queued.delete(itemId)
  }

  /** Returns the ids of the items that are waiting now. */
  ids(now = Date.now()): string[] {
    const failed = [...this.#failed].filter(([, { until }]) => until > now).map(([itemId]) => itemId)
    return [...new Set([...failed, ...this.#queued.keys()])]
  }

  /** The one to tell the user of. */
  failure(): WaitingFile | null {
    const [first] = this.#failed.values()
    return first ? { code: first.code, path: first.path } : null
  }
}
