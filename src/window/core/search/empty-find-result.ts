import type { FindInFilesResult } from '#shared/channels/search.ts'

export const emptyFindResult = (wasCancelled = false): FindInFilesResult => ({
  results: [],
  totalMatches: 0,
  totalFiles: 0,
  searchTime: 0,
  wasCancelled,
})
