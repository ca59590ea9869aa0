import { FoundationAccountError } from '#shared/sync/binding/index.ts'
import type { AccountContext, AccountOwner } from '../account/index.ts'
import type { FoundationPlatform } from '../platform/index.ts'
import type { RequestOptions } from '../protocol/index.ts'
import { BindingRegistryOwner } from '../registry/index.ts'

/** Something that works for the account and ends with it. */
interface Closable {
  close(): Promise<void>
}

/** The account for which work was begun. Work that outlives it fails at its next check. */
export interface WorkContext {
  readonly epoch: number
  readonly account: AccountContext
}

/**
 * Everything that is open for the signed-in account. If the account changes, all of it is closed and a new epoch
 * begins.
 */
export class RuntimeScope {
  readonly platform: FoundationPlatform
  /** Set once it was opened. */
  account!: AccountOwner
  /** Previews and connected folders. */
  readonly #open = new Set<Closable>()
  readonly #requests = new Set<AbortController>()
  #epoch = 0
  #registry: Promise<BindingRegistryOwner> | null = null
  #draining: Promise<void> = Promise.resolve()
  /** Closed, or something could not be closed, which may still be at work. */
  #unusable = false

  constructor(platform: FoundationPlatform) {
    this.platform = platform
  }

  begin(): WorkContext {
    const account = this.account.context()
    if (this.#unusable) throw new FoundationAccountError('runtime-unavailable')
    if (!account) throw new FoundationAccountError('account-not-unlocked')
    return { epoch: this.#epoch, account }
  }

  assertCurrent({ epoch, account }: WorkContext): void {
    if (this.#unusable || epoch !== this.#epoch) throw new FoundationAccountError('runtime-unavailable')
    const now = this.account.context()
    const isSame =
      now?.generation === account.generation &&
      now.accountId === account.accountId &&
      now.serverOrigin === account.serverOrigin
    if (!isSame) throw new FoundationAccountError('account-not-unlocked')
  }

  /** The result of some work, if the account is still the one that it was begun for. */
  async during<Result>(context: WorkContext, work: Promise<Result>): Promise<Result> {
    const result = await work
    this.assertCurrent(context)
    return result
  }

  requestOptions({ account }: WorkContext, signal: AbortSignal): RequestOptions {
    return { fetch: this.platform.fetch, signal, credential: () => this.account.credential(account.generation) }
  }

  /** A copy of the vault key that is wiped after use. */
  withVaultKey<Result>({ account }: WorkContext, work: (vaultKey: Uint8Array) => Result): Result {
    const vaultKey = this.account.vaultKey(account.generation)
    try {
      return work(vaultKey)
    } finally {
      vaultKey.fill(0)
    }
  }

  async withRequests<Result>(context: WorkContext, work: (options: RequestOptions) => Promise<Result>) {
    const requests = new AbortController()
    this.#requests.add(requests)
    try {
      return await this.during(context, work(this.requestOptions(context, requests.signal)))
    } finally {
      this.#requests.delete(requests)
    }
  }

  async registry(context: WorkContext): Promise<BindingRegistryOwner> {
    await this.during(context, this.#draining)
    this.#registry ??= this.#openRegistry()
    return this.during(context, this.#registry)
  }

  #openRegistry(): Promise<BindingRegistryOwner> {
    const { openDatabase, openRegistry, inspectRoot, limits } = this.platform
    const account = () => this.account.context()
    const opening = BindingRegistryOwner.open({ openDatabase, openRegistry, inspectRoot, account }, limits)
    opening.catch(() => {
      if (this.#registry === opening) this.#registry = null
    })
    return opening
  }

  /** Closes the work together with the account, unless it is removed before. */
  add(work: Closable): void {
    this.#open.add(work)
  }

  remove(work: Closable): void {
    this.#open.delete(work)
  }

  /** What could not be closed may still work, so nothing new may start beside it. */
  markUnusable(): void {
    this.#unusable = true
  }

  revoke(): Promise<void> {
    this.#epoch += 1
    for (const requests of this.#requests) requests.abort()
    const registry = this.#registry
    this.#registry = null
    const closing: Promise<unknown>[] = [this.#draining, ...Array.from(this.#open, (work) => work.close())]
    // An owner that failed to open holds nothing.
    if (registry) {
      closing.push(
        registry.then(
          (owner) => owner.close(),
          () => {},
        ),
      )
    }
    this.#draining = Promise.allSettled(closing).then((outcomes) => {
      if (outcomes.every(({ status }) => status === 'fulfilled')) return
      this.#unusable = true
      throw new FoundationAccountError('work-revocation-failed')
    })
    // Callers that wait for it get the error.
    this.#draining.catch(() => {})
    return this.#draining
  }
}
