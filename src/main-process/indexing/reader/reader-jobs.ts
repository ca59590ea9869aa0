import type { SqlRow, SqlValue } from '#shared/channels/index.ts'
import type { MentionSearch } from '#shared/channels/indexing.ts'
import { findMentionsInIndex } from '../../database/repositories/mentions-in-index.ts'
import { otherSpellings } from '../../database/repositories/other-spellings.ts'
import { type ChunkScope, type SearchHit, searchNotes } from '../../database/repositories/search-notes.ts'
import { type Connection, isWordIndexSound } from '../../database/index.ts'
import { findBestPieces, type PieceSearch } from './best-pieces.ts'
import { findSimilar, type SimilarChunk } from './find-similar.ts'
import { hybridSearch, type HybridSearch } from './hybrid-search.ts'

type Tail<List extends unknown[]> = List extends [unknown, ...infer Rest] ? Rest : never

export type ReaderJobs = ReturnType<typeof createReaderJobs>

/** What takes too long for the connection that everybody waits for. */
export function createReaderJobs(connection: Connection) {
  return {
    query: (sql: string, params: SqlValue[] = []) => connection.prepare<SqlValue[], SqlRow>(sql).all(...params),
    searchContent: (...search: Tail<Parameters<typeof searchNotes>>): SearchHit[] => searchNotes(connection, ...search),
    otherSpellings: (text: string) => otherSpellings(connection, text),
    isWordIndexSound: () => isWordIndexSound(connection),
    findMentions: (search: MentionSearch) => findMentionsInIndex(connection, search),
    findSimilar: (vector: Float32Array, limit?: number, scope?: ChunkScope): SimilarChunk[] =>
      findSimilar(connection, vector, limit, scope),
    findBestPieces: (search: PieceSearch) => findBestPieces(connection, search),
    hybridSearch: (search: HybridSearch) => hybridSearch(connection, search),
  }
}
