import { callJobs } from '#desktop/worker-jobs.ts'
import type { ReaderJobs } from './reader-jobs.ts'

export type IndexReader = ReturnType<typeof createIndexReader>

/** Reads the index on a connection and thread of its own: a search for one letter would hold up everybody else. */
export const createIndexReader = (databaseFile: string) =>
  callJobs<ReaderJobs>('index-reader', databaseFile, ['query', 'searchContent', 'findMentions', 'findSimilar'])
