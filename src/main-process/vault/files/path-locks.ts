import { canonicalizeVaultPath, foldPathText } from '#shared/paths/index.ts'

const MOST_PATHS = 8
const MOST_WAITING = 1024

export interface LockHandle {
  /** Whether another caller had to release a lock first. */
  hasWaited: boolean
  release(): void
}

interface LockRequest {
  /** Each ends with "/", so that whatever lies below it begins with it. */
  keys: string[]
  exclusive: boolean
  grant: () => void
}

const unavailable = () => new Error('file_access_unavailable')

function lockKey(path: string): string {
  const key = foldPathText(canonicalizeVaultPath(path))
  return key.endsWith('/') ? key : `${key}/`
}

/** Whether one of them is the other or lies below it. Written so that hundreds of locks are compared in no time. */
const overlap = (one: string, other: string) => one.slice(0, other.length) === other.slice(0, one.length)

const conflict = (one: LockRequest, other: LockRequest) =>
  (one.exclusive || other.exclusive) && one.keys.some((key) => other.keys.some((against) => overlap(key, against)))

/**
 * Readers share a path, a writer has it alone, and a folder's lock covers all below it.
 * Requests are served in order, but one that conflicts with none before it need not wait.
 * Not re-entrant: work that holds a lock must not ask for one on the same path.
 */
export class PathLockCoordinator {
  private readonly held = new Set<LockRequest>()
  private waiting: LockRequest[] = []

  async acquire(paths: readonly string[], exclusive = true, signal?: AbortSignal): Promise<LockHandle> {
    if (paths.length === 0 || paths.length > MOST_PATHS) throw unavailable()
    if (this.waiting.length >= MOST_WAITING || signal?.aborted) throw unavailable()
    let keys: string[]
    try {
      keys = [...new Set(paths.map(lockKey))]
    } catch {
      throw unavailable()
    }
    return new Promise<LockHandle>((resolve, reject) => {
      let hasWaited = false
      const abort = () => {
        this.waiting.splice(this.waiting.indexOf(request), 1)
        reject(unavailable())
        this.dispatch()
      }
      const request: LockRequest = {
        keys,
        exclusive,
        grant: () => {
          signal?.removeEventListener('abort', abort)
          resolve({
            hasWaited,
            release: () => {
              if (this.held.delete(request)) this.dispatch()
            },
          })
        },
      }
      signal?.addEventListener('abort', abort, { once: true })
      this.waiting.push(request)
      this.dispatch()
      hasWaited = true
    })
  }

  async run<Result>(
    paths: readonly string[],
    work: (lock: LockHandle) => Result | Promise<Result>,
    exclusive = true,
    signal?: AbortSignal,
  ): Promise<Result> {
    const lock = await this.acquire(paths, exclusive, signal)
    try {
      if (signal?.aborted) throw unavailable()
      return await work(lock)
    } finally {
      lock.release()
    }
  }

  /** Grants all requests that conflict neither with a lock nor with a request before them. */
  private dispatch(): void {
    const before = [...this.held]
    this.waiting = this.waiting.filter((request) => {
      const mustWait = before.some((other) => conflict(request, other))
      before.push(request)
      if (!mustWait) {
        this.held.add(request)
        request.grant()
      }
      return mustWait
    })
  }
}

/** The one coordinator of the main process. */
export const pathLocks = new PathLockCoordinator()
