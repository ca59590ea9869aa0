import { availableParallelism } from 'node:os'
import { Worker } from 'node:worker_threads'
import { processFile } from '#desktop/process-file.ts'
import type { FileMatches, FindInFilesRequest } from '#shared/channels/search.ts'
import type { FileTrouble } from '#shared/files/index.ts'
import type { PathPortion } from './path-portions.ts'

export interface FindJob {
  request: Pick<FindInFilesRequest, 'query' | 'useRegex' | 'caseSensitive'>
  vault: string | null
  paths: PathPortion
}

export type FindNews =
  | { found: FileMatches }
  | { unreadable: string; path: string; trouble: FileTrouble }
  | { done: true }

const cores = availableParallelism()
/** Leaves two cores to the window, or one if there are four or fewer. */
export const MOST_WORKERS = Math.max(1, Math.min(8, cores > 4 ? cores - 2 : cores - 1))
const READY_FOR_MS = 60_000
/** In milliseconds. A portion takes a few, unless the disk is slow or the search pattern never comes to an end. */
const LONGEST_END_MS = 100

/** Starting a worker can take as long as searching a small vault, so they stay ready for the next search. */
const ready = new Set<SearchWorker>()
let dismissal: NodeJS.Timeout | undefined
let releases: Promise<unknown> = Promise.resolve()

export class SearchWorker {
  // Without a limit, a worker would collect a lot of garbage before it frees any.
  private readonly worker = new Worker(processFile('find-in-files'), {
    resourceLimits: { maxYoungGenerationSizeMb: 6 },
  })
  /** Resolves the jobs, in their order. */
  private readonly listeners: ((news: FindNews) => void)[] = []
  private fail: (error: Error) => void = () => {}
  private finish = () => {}

  constructor() {
    this.worker.on('message', (news: FindNews) => {
      const hear = this.listeners[0]
      if ('done' in news) this.listeners.shift()
      hear?.(news)
      if (this.jobCount === 0) this.finish()
    })
    // Always listened to, since an error without a listener would end the main process.
    this.worker.on('error', (error) => {
      this.fail(error)
      ready.delete(this)
    })
  }

  static take(fail: (error: Error) => void): SearchWorker {
    const [taken = new SearchWorker()] = ready
    ready.delete(taken)
    taken.worker.ref()
    taken.fail = fail
    return taken
  }

  /** Called when a search is about to begin. */
  static prepare(): void {
    if (ready.size === 0) for (let count = 0; count < MOST_WORKERS; count++) new SearchWorker().keep()
  }

  /** The next search uses the workers of the previous one instead of starting more. */
  static readonly allReleased = (): Promise<unknown> => releases

  get jobCount(): number {
    return this.listeners.length
  }

  search(job: FindJob, hear: (news: FindNews) => void): void {
    this.listeners.push(hear)
    this.worker.postMessage(job)
  }

  /** Ignores the worker's results from now on. It stays for the next search if it finishes soon. */
  release(): void {
    this.fail = () => {}
    if (this.jobCount === 0) return this.keep()
    this.listeners.fill(() => {})
    const release = new Promise<void>((resolve) => {
      const settle = (isDone: boolean) => {
        clearTimeout(timeout)
        this.finish = () => {}
        this.fail = this.finish
        if (isDone) this.keep()
        else void this.worker.terminate()
        resolve()
      }
      const timeout = setTimeout(settle, LONGEST_END_MS, false)
      this.finish = () => settle(true)
      this.fail = () => settle(false)
    })
    releases = Promise.all([releases, release])
  }

  private keep(): void {
    if (ready.size >= MOST_WORKERS) return void this.worker.terminate()
    ready.add(this)
    this.worker.unref()
    clearTimeout(dismissal)
    dismissal = setTimeout(() => {
      for (const { worker } of ready) void worker.terminate()
      ready.clear()
    }, READY_FOR_MS).unref()
  }
}
