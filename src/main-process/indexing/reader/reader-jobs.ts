import type { SqlRow, SqlValue } from '#shared/channels/index.ts'
import type { MentionSearch } from '#shared/channels/indexing.ts'
import { findMentionsInIndex } from '../../database/repositories/mentions-in-index.ts'
import { type SearchHit, searchNotes } from '../../database/repositories/search-notes.ts'
import { type Connection, isWordIndexSound } from '../../database/index.ts'
import { findSimilar, type SimilarChunk } from './find-similar.ts'
import { hybridSearch, type HybridSearch } from './hybrid-search.ts'

export type ReaderJobs = ReturnType<typeof createReaderJobs>

/** What takes too long for the connection that everybody waits for. */
export function createReaderJobs(connection: Connection) {
  return {
    query: (sql: string, params: SqlValue[] = []) => connection.prepare<SqlValue[], SqlRow>(sql).all(...params),
    searchContent: (query: string, limit?: number, folder?: string | null, vault?: string | null): SearchHit[] =>
      searchNotes(connection, query, limit, folder, vault),
    isWordIndexSound: () => isWordIndexSound(connection),
    findMentions: (search: MentionSearch) => findMentionsInIndex(connection, search),
    findSimilar: (vector: Float32Array, limit?: number, folder?: string | null): SimilarChunk[] =>
      findSimilar(connection, vector, limit, folder),
    hybridSearch: (search: HybridSearch) => hybridSearch(connection, search),
  }
}
