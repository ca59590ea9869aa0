import { Worker } from 'node:worker_threads'
import { processFile } from '#desktop/process-file.ts'
import type { FileMatches, FindInFilesRequest, FindInFilesResult } from '#shared/channels/search.ts'
import { buildFindPattern } from '#shared/search/index.ts'

export interface FindJob {
  request: FindInFilesRequest
  vault: string | null
}

export type FindNews = { found: FileMatches } | { unreadable: string } | { done: true }

/** Starting a worker can take as long as searching a small vault, so one stays ready for the next search. */
let ready: Worker | undefined

function takeWorker(): Worker {
  const worker = ready ?? startWorker()
  ready = undefined
  worker.ref()
  return worker
}

function startWorker(): Worker {
  const worker = new Worker(processFile('find-in-files'))
  // Also heard while it waits: an error without a listener would end the main process.
  worker.on('error', () => {
    if (ready === worker) ready = undefined
  })
  return worker
}

function keepWorker(worker: Worker): void {
  if (ready) {
    void worker.terminate()
    return
  }
  ready = worker
  worker.unref()
}

/** Searches in a worker, which the signal ends at once; the answer then holds what was found so far. */
export async function findInFiles(
  request: FindInFilesRequest,
  vault: string | null,
  signal: AbortSignal,
): Promise<FindInFilesResult> {
  const start = performance.now()
  const results: FileMatches[] = []
  const answer = (): FindInFilesResult => ({
    results,
    totalMatches: results.reduce((total, file) => total + file.matchCount, 0),
    totalFiles: results.length,
    searchTime: performance.now() - start,
    wasCancelled: signal.aborted,
  })

  try {
    buildFindPattern(request)
  } catch (error) {
    console.warn('[findInFiles] invalid search regex', error)
    return answer()
  }
  if (signal.aborted) return answer()

  const worker = takeWorker()
  return new Promise((resolve, reject) => {
    const leave = () => {
      signal.removeEventListener('abort', cancel)
      worker.off('message', hear)
      worker.off('error', fail)
    }
    const cancel = () => {
      leave()
      void worker.terminate()
      resolve(answer())
    }
    const fail = (error: Error) => {
      leave()
      reject(error)
    }
    const hear = (news: FindNews) => {
      if ('found' in news) {
        results.push(news.found)
      } else if ('unreadable' in news) {
        console.warn('[findInFiles] failed to read file during search', news.unreadable)
      } else {
        leave()
        keepWorker(worker)
        resolve(answer())
      }
    }
    signal.addEventListener('abort', cancel, { once: true })
    worker.on('message', hear)
    worker.on('error', fail)
    worker.postMessage({ request, vault } satisfies FindJob)
  })
}
