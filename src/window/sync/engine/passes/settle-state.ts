const QUIET_MS = 5000
const MAX_DEFER_MS = 60_000

/** Leaves files alone while they are being written, each for at most a minute. */
export class SettleState {
  /** When each file was first left alone, by its sync path. */
  readonly #since = new Map<string, number>()

  get isEmpty(): boolean {
    return this.#since.size === 0
  }

  isSettling(path: string, modified: number, now: number): boolean {
    const age = now - modified
    if (age < 0 || age >= QUIET_MS) return false
    const since = this.#since.get(path) ?? now
    this.#since.set(path, since)
    return now - since < MAX_DEFER_MS
  }

  /** Call this after a scan, with the files that it has left alone. */
  keepOnly(settling: ReadonlySet<string>): void {
    for (const path of this.#since.keys()) if (!settling.has(path)) this.#since.delete(path)
  }
}
