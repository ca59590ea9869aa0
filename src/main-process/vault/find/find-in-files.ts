import { Worker } from 'node:worker_threads'
import { processFile } from '#desktop/process-file.ts'
import type { FileMatches, FindInFilesRequest, FindInFilesResult } from '#shared/channels/search.ts'
import { buildFindPattern } from '#shared/search/index.ts'

export interface FindJob {
  request: FindInFilesRequest
  vault: string | null
}

export type FindNews = { found: FileMatches } | { unreadable: string }

/** Searches in a worker of its own, which the signal ends at once; the answer then holds what was found so far. */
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

  const worker = new Worker(processFile('find-in-files'), { workerData: { request, vault } satisfies FindJob })
  worker.on('message', (news: FindNews) => {
    if ('found' in news) results.push(news.found)
    else console.warn('[findInFiles] failed to read file during search', news.unreadable)
  })
  return new Promise((resolve, reject) => {
    const cancel = () => {
      resolve(answer())
      void worker.terminate()
    }
    signal.addEventListener('abort', cancel, { once: true })
    worker.once('error', reject)
    worker.once('exit', () => {
      signal.removeEventListener('abort', cancel)
      resolve(answer())
    })
  })
}
