import type { FileMatches, FindInFilesResult } from '#shared/channels/search.ts'
import { type FileTrouble, fileTrouble } from '#shared/files/index.ts'
import { buildFindPattern, createFindRoom, hasRoom, takeRoom } from '#shared/search/index.ts'
import { isDiskAway, isVaultThere } from '../files/index.ts'
import type { PathPortion } from './path-portions.ts'
import { type FindJob, MOST_WORKERS, SearchWorker } from './search-workers.ts'

/** Each worker has the next portion in advance, so that it never waits for the main process. */
const PORTIONS_AT_HAND = 2

/** What a worker has found so far in its portion. */
interface Share {
  found: FileMatches[]
  isDone: boolean
}

/** Each worker keeps to the limits by itself, so all results together may exceed them. */
function join(shares: readonly Share[]): { results: FileMatches[]; isFull: boolean } {
  const room = createFindRoom()
  const results: FileMatches[] = []
  for (const file of shares.flatMap(({ found }) => found)) {
    const matches = file.matches.filter((match) => takeRoom(room, match))
    if (matches.length > 0) results.push({ ...file, matchCount: matches.length, matches })
  }
  return { results, isFull: !hasRoom(room) }
}

/** Files that are missing with their disk were not deleted. */
function troubleOfMissing(path: string, vault: string): FileTrouble | undefined {
  try {
    if (isDiskAway(path)) return 'disk away'
    return isVaultThere(vault) ? undefined : 'vault gone'
  } catch (error) {
    return fileTrouble(error)
  }
}

/** Searches in workers. The signal ends them at once, and the call then returns what was found so far. */
export async function findInFiles(
  request: FindJob['request'],
  portions: readonly PathPortion[],
  vault: string | null,
  signal: AbortSignal,
): Promise<FindInFilesResult> {
  const start = performance.now()
  const shares: Share[] = []
  let trouble: FileTrouble | undefined
  let missing: string | undefined
  const answer = (): FindInFilesResult => {
    const { results } = join(shares)
    return {
      results,
      totalMatches: results.reduce((total, file) => total + file.matchCount, 0),
      totalFiles: results.length,
      searchTime: performance.now() - start,
      wasCancelled: signal.aborted,
      ...(trouble && { trouble }),
    }
  }

  try {
    buildFindPattern(request)
  } catch (error) {
    console.warn('[findInFiles] invalid search regex', error)
    return answer()
  }
  await SearchWorker.allReleased()
  if (signal.aborted || portions.length === 0) return answer()

  return new Promise((resolve, reject) => {
    const workers: SearchWorker[] = []
    const leave = () => {
      signal.removeEventListener('abort', end)
      for (const worker of workers) worker.release()
    }
    const end = () => {
      leave()
      if (missing && vault) trouble ??= troubleOfMissing(missing, vault)
      resolve(answer())
    }
    const fail = (error: Error) => {
      leave()
      reject(error)
    }

    function goOn(): void {
      const open = shares.findIndex(({ isDone }) => !isDone)
      const done = open < 0 ? shares : shares.slice(0, open)
      if (done.length === portions.length || join(done).isFull) return end()
      // Once there are enough matches, only the files before the last of them still matter.
      if (join(shares).isFull) return
      for (let jobCount = 0; jobCount < PORTIONS_AT_HAND; jobCount++)
        for (let at = 0; at < MOST_WORKERS && shares.length < portions.length; at++) {
          const worker = (workers[at] ??= SearchWorker.take(fail))
          if (worker.jobCount === jobCount) searchNextShare(worker)
        }
    }

    function searchNextShare(worker: SearchWorker): void {
      const paths = portions[shares.length]!
      const share: Share = { found: [], isDone: false }
      shares.push(share)
      worker.search({ request, vault, paths }, (news) => {
        if ('found' in news) {
          share.found.push(news.found)
        } else if ('unreadable' in news) {
          console.warn('[findInFiles] failed to read file during search', news.unreadable)
          if (news.trouble === 'missing') missing ??= news.path
          else if (news.trouble !== 'other') trouble ??= news.trouble
        } else {
          share.isDone = true
          goOn()
        }
      })
    }

    signal.addEventListener('abort', end, { once: true })
    goOn()
  })
}
