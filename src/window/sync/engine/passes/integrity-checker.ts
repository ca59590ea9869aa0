import { hasPassed } from '#shared/paths/index.ts'
import type { RunToken, SyncJournal } from '../journal/index.ts'
import { INTEGRITY_PAGE_LIMIT, type VaultRemote } from '../protocol/index.ts'

const INTERVAL_MS = 60_000

export interface IntegrityCheckerOptions {
  journal: SyncJournal
  transport: VaultRemote
  assertCurrent: () => Promise<unknown>
}

export interface IntegrityResult {
  repaired: number
  /** Content that no device has brought back yet. */
  unavailable: boolean
}

/** Gives the service back what it has lost, as far as this device still holds it. */
export class IntegrityChecker {
  readonly #options: IntegrityCheckerOptions
  #checkedAt = 0
  #after = 0
  #unavailable = false
  #active: Promise<IntegrityResult> | null = null

  constructor(options: IntegrityCheckerOptions) {
    this.#options = options
  }

  check(run: RunToken, force = false): Promise<IntegrityResult> {
    this.#active ??= this.#check(run, force).finally(() => {
      this.#active = null
    })
    return this.#active
  }

  async #check(run: RunToken, force: boolean): Promise<IntegrityResult> {
    const { journal, transport } = this.#options
    await this.#fence(run)
    if (!force && !hasPassed(INTERVAL_MS, this.#checkedAt)) return { repaired: 0, unavailable: this.#unavailable }
    const page = await transport.integrity(this.#after, INTEGRITY_PAGE_LIMIT)
    await this.#fence(run)
    this.#unavailable = page.unresolved > 0
    let repaired = 0
    for (const issue of page.issues) {
      if (issue.reason !== 'missing') continue
      const ciphertext = await journal.ciphertextForRepair(run, issue)
      await this.#fence(run)
      if (!ciphertext) continue
      // The next check tries again. If the service is gone, the pass finds out.
      const isRestored = await transport.restore(issue, ciphertext).then(
        () => true,
        () => false,
      )
      await this.#fence(run)
      if (isRestored) repaired += 1
    }
    this.#after = page.hasMore ? page.throughRevision : 0
    if (repaired > 0) {
      const { unresolved } = await transport.integrity(this.#after, INTEGRITY_PAGE_LIMIT)
      await this.#fence(run)
      this.#unavailable = unresolved > 0
    }
    this.#checkedAt = Date.now()
    return { repaired, unavailable: this.#unavailable }
  }

  async #fence(run: RunToken): Promise<void> {
    await this.#options.assertCurrent()
    await this.#options.journal.assertRun(run)
  }
}
