import { callJobs } from '#desktop/worker-jobs.ts'
import type { HybridSearch } from './hybrid-search.ts'
import type { ReaderJobs } from './reader-jobs.ts'

export type IndexReader = ReturnType<typeof createIndexReader>

/** Any search by meaning compares all vectors, and leaves them in the system's memory for the next. */
const READ_VECTORS = `
  SELECT chunk_id FROM (SELECT embedding AS one FROM vec_chunks LIMIT 1) JOIN vec_chunks ON embedding MATCH one AND k = 1`

/** Reads the index on connections and threads of its own: a search for one letter would hold up everybody else. */
export function createIndexReader(
  databaseFile: string,
  failed: (error: unknown) => void = () => {},
  getVaultPath: () => string | null = () => null,
) {
  const jobs = callJobs<ReaderJobs>('index-reader', databaseFile, [
    'query',
    'searchContent',
    'isWordIndexSound',
    'findMentions',
  ])
  // Searches by words would wait seconds for the first by meaning, which reads all vectors from the disk.
  const meaning = callJobs<ReaderJobs>('index-reader', databaseFile, ['query', 'findSimilar', 'hybridSearch'])
  let wereVectorsRead = false
  const report = (error: unknown): never => {
    failed(error)
    throw error
  }
  return {
    ...jobs,
    findSimilar: meaning.findSimilar,
    /** For a search that is about to come. */
    prepare(byMeaning: boolean): void {
      jobs.prepare()
      if (!byMeaning || wereVectorsRead) return
      wereVectorsRead = true
      meaning.query(READ_VECTORS).catch(failed)
    },
    close: async (): Promise<void> => void (await Promise.all([jobs.close(), meaning.close()])),
    query: (...args: Parameters<typeof jobs.query>) => jobs.query(...args).catch(report),
    findMentions: (...args: Parameters<typeof jobs.findMentions>) => jobs.findMentions(...args).catch(report),
    searchContent: (query: string, limit?: number, folder?: string | null) =>
      jobs.searchContent(query, limit, folder, getVaultPath()).catch(report),
    hybridSearch: (search: HybridSearch) => meaning.hybridSearch(search).catch(report),
  }
}
