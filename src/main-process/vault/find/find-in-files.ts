import { availableParallelism } from 'node:os'
import { Worker } from 'node:worker_threads'
import { processFile } from '#desktop/process-file.ts'
import type { FileMatches, FindInFilesRequest, FindInFilesResult } from '#shared/channels/search.ts'
import { buildFindPattern, createFindRoom, hasRoom, takeRoom } from '#shared/search/index.ts'

export interface FindJob {
  request: FindInFilesRequest
  vault: string | null
}

export type FindNews = { found: FileMatches } | { unreadable: string } | { done: true }

/** What a worker has found so far in the files that it was given. */
interface Share {
  found: FileMatches[]
  isDone: boolean
}

const FILES_IN_A_SHARE = 500
/** Two cores stay free for the window. More workers take longer to start than they save. */
const MOST_WORKERS = Math.max(1, Math.min(8, availableParallelism() - 2))
const READY_FOR_MS = 5 * 60_000

/** Starting a worker can take as long as searching a small vault, so they stay ready for the next search. */
const ready = new Set<Worker>()
let dismissal: NodeJS.Timeout | undefined

function takeWorker(): Worker {
  const [worker = startWorker()] = ready
  ready.delete(worker)
  worker.ref()
  return worker
}

function startWorker(): Worker {
  const worker = new Worker(processFile('find-in-files'))
  // Also heard while it waits: an error without a listener would end the main process.
  worker.on('error', () => ready.delete(worker))
  return worker
}

function keepWorker(worker: Worker): void {
  if (ready.size >= MOST_WORKERS) return void worker.terminate()
  ready.add(worker)
  worker.unref()
  clearTimeout(dismissal)
  dismissal = setTimeout(() => {
    for (const idle of ready) void idle.terminate()
    ready.clear()
  }, READY_FOR_MS).unref()
}

/** Each share was searched as if it were the only one: together they may hold more than an answer has room for. */
function join(shares: readonly Share[]): { results: FileMatches[]; isFull: boolean } {
  const room = createFindRoom()
  const results: FileMatches[] = []
  for (const file of shares.flatMap(({ found }) => found)) {
    const matches = file.matches.filter((match) => takeRoom(room, match))
    if (matches.length > 0) results.push({ ...file, matchCount: matches.length, matches })
  }
  return { results, isFull: !hasRoom(room) }
}

/** Searches in workers, which the signal ends at once; the answer then holds what was found so far. */
export async function findInFiles(
  request: FindInFilesRequest,
  vault: string | null,
  signal: AbortSignal,
): Promise<FindInFilesResult> {
  const start = performance.now()
  const shares: Share[] = []
  const shareCount = Math.ceil(request.filePaths.length / FILES_IN_A_SHARE)
  const answer = (): FindInFilesResult => {
    const { results } = join(shares)
    return {
      results,
      totalMatches: results.reduce((total, file) => total + file.matchCount, 0),
      totalFiles: results.length,
      searchTime: performance.now() - start,
      wasCancelled: signal.aborted,
    }
  }

  try {
    buildFindPattern(request)
  } catch (error) {
    console.warn('[findInFiles] invalid search regex', error)
    return answer()
  }
  if (signal.aborted || shareCount === 0) return answer()

  return new Promise((resolve, reject) => {
    const busy = new Map<Worker, (news: FindNews) => void>()
    const release = (worker: Worker) => {
      worker.off('message', busy.get(worker)!).off('error', fail)
      busy.delete(worker)
    }
    const leave = () => {
      signal.removeEventListener('abort', end)
      for (const worker of busy.keys()) {
        release(worker)
        void worker.terminate()
      }
    }
    const end = () => {
      leave()
      resolve(answer())
    }
    const fail = (error: Error) => {
      leave()
      reject(error)
    }

    function goOn(): void {
      const open = shares.findIndex(({ isDone }) => !isDone)
      const done = open < 0 ? shares : shares.slice(0, open)
      if (done.length === shareCount || join(done).isFull) return end()
      // With enough matches in later files, only the files before them are still of interest.
      if (join(shares).isFull) return
      while (busy.size < MOST_WORKERS && shares.length < shareCount) searchNextShare(takeWorker())
    }

    function searchNextShare(worker: Worker): void {
      const from = shares.length * FILES_IN_A_SHARE
      const share: Share = { found: [], isDone: false }
      shares.push(share)
      const hear = (news: FindNews) => {
        if ('found' in news) {
          share.found.push(news.found)
        } else if ('unreadable' in news) {
          console.warn('[findInFiles] failed to read file during search', news.unreadable)
        } else {
          share.isDone = true
          release(worker)
          keepWorker(worker)
          goOn()
        }
      }
      busy.set(worker, hear)
      worker.on('message', hear).on('error', fail)
      const filePaths = request.filePaths.slice(from, from + FILES_IN_A_SHARE)
      worker.postMessage({ request: { ...request, filePaths }, vault } satisfies FindJob)
    }

    signal.addEventListener('abort', end, { once: true })
    goOn()
  })
}
