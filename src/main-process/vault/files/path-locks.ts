import { canonicalizeVaultPath, foldPathText } from '#shared/paths/index.ts'

const MOST_PATHS = 8
const MOST_WAITING = 1024

export interface LockHandle {
  release(): void
}

interface LockRequest {
  /** Each ends with "/", so that "lies below or equals" is a test of the beginning. */
  keys: string[]
  exclusive: boolean
  grant: () => void
}

const unavailable = () => new Error('file_access_unavailable')

function lockKey(path: string): string {
  const key = foldPathText(canonicalizeVaultPath(path))
  return key.endsWith('/') ? key : `${key}/`
}

function conflict(one: LockRequest, other: LockRequest): boolean {
  if (!one.exclusive && !other.exclusive) return false
  return one.keys.some((key) => other.keys.some((against) => key.startsWith(against) || against.startsWith(key)))
}

/**
 * Readers share a path, a writer has it alone, and a folder's lock covers all below it.
 * Requests are served in order, but one that conflicts with nobody before it need not wait.
 * Not re-entrant: work that holds a lock must not ask for one on the same path.
 */
export class PathLockCoordinator {
  private readonly active = new Set<LockRequest>()
  private readonly waiting: LockRequest[] = []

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
            release: () => {
              if (this.active.delete(request)) this.dispatch()
            },
          })
        },
      }
      signal?.addEventListener('abort', abort, { once: true })
      this.waiting.push(request)
      this.dispatch()
    })
  }

  async run<Result>(
    paths: readonly string[],
    work: () => Result | Promise<Result>,
    exclusive = true,
    signal?: AbortSignal,
  ): Promise<Result> {
    const lock = await this.acquire(paths, exclusive, signal)
    try {
      if (signal?.aborted) throw unavailable()
      return await work()
    } finally {
      lock.release()
    }
  }

  /** Grants whatever can be granted. */
  dispatch(): void {
    let index = 0
    while (index < this.waiting.length) {
      const request = this.waiting[index]!
      if (this.isBlocked(request, index)) {
        index += 1
        continue
      }
      this.waiting.splice(index, 1)
      this.active.add(request)
      request.grant()
    }
  }

  private isBlocked(request: LockRequest, index: number): boolean {
    for (const holder of this.active) if (conflict(request, holder)) return true
    for (let earlier = 0; earlier < index; earlier += 1) {
      if (conflict(request, this.waiting[earlier]!)) return true
    }
    return false
  }
}

/** The one coordinator of the main process. */
export const pathLocks = new PathLockCoordinator()
