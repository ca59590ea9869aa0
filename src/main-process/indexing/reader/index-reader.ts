import { callJobs } from '#desktop/worker-jobs.ts'
import type { NoteFilter } from '#shared/search/index.ts'
import type { HybridSearch } from './hybrid-search.ts'
import type { ReaderJobs } from './reader-jobs.ts'

export type IndexReader = ReturnType<typeof createIndexReader>

/**
 * Reads the index in workers with connections of their own, since a search for a single letter would block all other
 * queries.
 */
export function createIndexReader(
  databaseFile: string,
  failed: (error: unknown) => void = () => {},
  getVaultPath: () => string | null = () => null,
) {
  const jobs = callJobs<ReaderJobs>('index-reader', databaseFile, [
    'query',
    'searchContent',
    'otherSpellings',
    'isWordIndexSound',
    'findMentions',
  ])
  // The first search by meaning reads all vectors from the disk, which takes seconds. Searches by words don't wait for
  // it in their own worker.
  const meaning = callJobs<ReaderJobs>('index-reader', databaseFile, ['findSimilar', 'hybridSearch', 'findBestPieces'])
  const report = (error: unknown): never => {
    failed(error)
    throw error
  }
  return {
    ...jobs,
    findSimilar: meaning.findSimilar,
    findBestPieces: meaning.findBestPieces,
    close: async (): Promise<void> => void (await Promise.all([jobs.close(), meaning.close()])),
    query: (...args: Parameters<typeof jobs.query>) => jobs.query(...args).catch(report),
    findMentions: (...args: Parameters<typeof jobs.findMentions>) => jobs.findMentions(...args).catch(report),
    searchContent: (query: string, limit?: number, folder?: string | null, filter?: NoteFilter | null) =>
      jobs.searchContent(query, limit, folder, getVaultPath(), filter).catch(report),
    hybridSearch: (search: HybridSearch) => meaning.hybridSearch(search).catch(report),
  }
}
