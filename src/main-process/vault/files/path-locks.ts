import { canonicalizeVaultPath, foldPathText } from '#shared/paths/index.ts'

const MOST_PATHS = 8
const MOST_WAITING = 1024

export interface LockHandle {
  /** Whether another caller had to release a lock first. */
  hasWaited: boolean
  release(): void
}

interface LockRequest {
  /** Each ends with "/", as folders do. */
  keys: string[]
  /** All folders above them, up to the root. */
  folders: string[]
  exclusive: boolean
  grant: () => void
}

const unavailable = () => new Error('file_access_unavailable')

function lockKey(path: string): string {
  const key = foldPathText(canonicalizeVaultPath(path))
  return key.endsWith('/') ? key : `${key}/`
}

function foldersAbove(key: string): string[] {
  const folders: string[] = []
  for (let end = key.length - 1; end > 0; folders.push(key.slice(0, end + 1))) end = key.lastIndexOf('/', end - 1)
  return folders
}

interface Count {
  all: number
  exclusive: number
}

function count(counts: Map<string, Count>, key: string, exclusive: boolean, change: 1 | -1): void {
  const known = counts.get(key) ?? { all: 0, exclusive: 0 }
  known.all += change
  if (exclusive) known.exclusive += change
  if (known.all > 0) counts.set(key, known)
  else counts.delete(key)
}

/** The paths that some requests lock. Finding a conflict takes as long with hundreds of requests as with two. */
class Claims {
  private readonly on = new Map<string, Count>()
  private readonly below = new Map<string, Count>()

  add({ keys, folders, exclusive }: LockRequest, change: 1 | -1 = 1): void {
    for (const key of keys) count(this.on, key, exclusive, change)
    for (const folder of folders) count(this.below, folder, exclusive, change)
  }

  remove(request: LockRequest): void {
    this.add(request, -1)
  }

  conflictWith({ keys, folders, exclusive }: LockRequest): boolean {
    const isTaken = (known: Count | undefined) => known !== undefined && (exclusive || known.exclusive > 0)
    return (
      keys.some((key) => isTaken(this.on.get(key)) || isTaken(this.below.get(key))) ||
      folders.some((folder) => isTaken(this.on.get(folder)))
    )
  }
}

/**
 * Readers share a path, a writer has it alone, and a folder's lock covers all below it.
 * Requests are served in order, but one that conflicts with none before it need not wait.
 * Not re-entrant: work that holds a lock must not ask for one on the same path.
 */
export class PathLockCoordinator {
  private readonly held = new Claims()
  private waiting: LockRequest[] = []
  /** The paths that the waiting requests will lock. */
  private awaited = new Claims()

  async acquire(paths: readonly string[], exclusive = true, signal?: AbortSignal): Promise<LockHandle> {
    if (paths.length === 0 || paths.length > MOST_PATHS) throw unavailable()
    if (this.waiting.length >= MOST_WAITING || signal?.aborted) throw unavailable()
    let keys: string[]
    try {
      keys = [...new Set(paths.map(lockKey))]
    } catch {
      throw unavailable()
    }
    const request: LockRequest = { keys, folders: keys.flatMap(foldersAbove), exclusive, grant: () => {} }
    const handle = (hasWaited: boolean): LockHandle => {
      let isHeld = true
      return {
        hasWaited,
        release: () => {
          if (!isHeld) return
          isHeld = false
          this.held.remove(request)
          this.dispatch()
        },
      }
    }
    if (!this.held.conflictWith(request) && !this.awaited.conflictWith(request)) {
      this.held.add(request)
      return handle(false)
    }
    return new Promise<LockHandle>((resolve, reject) => {
      const abort = () => {
        this.waiting.splice(this.waiting.indexOf(request), 1)
        this.awaited.remove(request)
        reject(unavailable())
        this.dispatch()
      }
      request.grant = () => {
        signal?.removeEventListener('abort', abort)
        resolve(handle(true))
      }
      signal?.addEventListener('abort', abort, { once: true })
      this.waiting.push(request)
      this.awaited.add(request)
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

  /** Grants all requests that no longer conflict with others, in their order. */
  private dispatch(): void {
    if (this.waiting.length === 0) return
    const awaited = new Claims()
    this.waiting = this.waiting.filter((request) => {
      const mustWait = this.held.conflictWith(request) || awaited.conflictWith(request)
      if (mustWait) awaited.add(request)
      else {
        this.held.add(request)
        request.grant()
      }
      return mustWait
    })
    this.awaited = awaited
  }
}

/** The one coordinator of the main process. */
export const pathLocks = new PathLockCoordinator()
