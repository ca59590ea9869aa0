import type { Hint } from './tree-watcher.ts'

export interface Observation<Value> {
  path: string
  hint: Hint
  /** Null for a path where nothing is any more. */
  value: Value | null
}

export interface ObservationPorts<Value> {
  /** Runs the work while the vault is locked against changes. */
  withReadAccess<Result>(work: () => Promise<Result>, signal: AbortSignal): Promise<Result>
  /** Fails when the vault is no longer the folder it was. */
  verifyRoot(): Promise<void>
  read(path: string): Value | null | Promise<Value | null>
  apply(observations: Observation<Value>[]): void | Promise<void>
  onError(error: unknown): void
}

type Entry = readonly [path: string, hint: Hint]

const PATHS_AT_ONCE = 50

/**
 * Looks at changed paths in groups, each path once however often it was reported. Once something is wrong with the
 * vault as a whole it closes: what it would see then must not count as deleted.
 */
export class VaultObservationQueue<Value> {
  private readonly pending = new Map<string, Hint>()
  private readonly abort = new AbortController()
  private timer: NodeJS.Timeout | undefined
  private draining: Promise<void> | undefined
  private readonly ports: ObservationPorts<Value>
  private readonly delay: number
  private readonly maxPending: number

  constructor(ports: ObservationPorts<Value>, delay = 100, maxPending = 16_384) {
    this.ports = ports
    this.delay = delay
    this.maxPending = maxPending
  }

  get active(): boolean {
    return !this.abort.signal.aborted
  }

  /** How many more paths may wait. */
  get room(): number {
    return this.maxPending - this.pending.size
  }

  enqueue(path: string, hint: Hint): void {
    if (!this.active) return
    const known = this.pending.has(path)
    if (!known && this.room <= 0) return this.fail(new Error('vault_observation_backlog_limit'))
    if (!known || hint !== 'change') this.pending.set(path, hint)
    if (!this.draining) this.schedule()
  }

  flush(): Promise<void> {
    clearTimeout(this.timer)
    this.timer = undefined
    this.draining ??= this.drain().finally(() => {
      this.draining = undefined
      if (this.active && this.pending.size > 0) this.schedule()
    })
    return this.draining
  }

  /** Looks at the entries now; fails when the vault is not what it was. */
  async inspect(entries: readonly Entry[], apply = this.ports.apply): Promise<void> {
    if (!this.active) return
    const { withReadAccess, verifyRoot } = this.ports
    await withReadAccess(async () => {
      await verifyRoot()
      const observations: Observation<Value>[] = []
      for (const [path, hint] of entries) {
        if (!this.active) return
        try {
          observations.push({ path, hint, value: await this.ports.read(path) })
        } catch (error) {
          this.ports.onError(error)
        }
      }
      // Had the vault been taken away meanwhile, everything in it would look deleted.
      await verifyRoot()
      if (this.active) await apply(observations)
    }, this.abort.signal)
  }

  close(): void {
    this.abort.abort()
    clearTimeout(this.timer)
    this.pending.clear()
  }

  private schedule(): void {
    this.timer ??= setTimeout(() => void this.flush(), this.delay)
  }

  private async drain(): Promise<void> {
    while (this.active && this.pending.size > 0) {
      const entries = [...this.pending].slice(0, PATHS_AT_ONCE)
      for (const [path] of entries) this.pending.delete(path)
      try {
        await this.inspect(entries)
      } catch (error) {
        if (this.active) this.fail(error)
      }
    }
  }

  private fail(error: unknown): void {
    this.ports.onError(error)
    this.close()
  }
}
