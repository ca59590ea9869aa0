import type { SqlRow, SqlValue } from '#shared/channels/index.ts'
import type { MentionSearch } from '#shared/channels/indexing.ts'
import { findMentionsInIndex } from '../../database/repositories/mentions-in-index.ts'
import { type SearchHit, searchNotes } from '../../database/repositories/search-notes.ts'
import { type Connection, isWordIndexSound } from '../../database/index.ts'

export interface SimilarChunk {
  chunkId: number
  notePath: string
  title: string
  chunkText: string
  /** From 0 to 1, for the same direction. */
  similarity: number
  modified: number | null
}

/** More are an error to the vector extension. */
const MOST_NEIGHBOURS = 4096

const nearest = (where = '') => `
  SELECT chunk_id AS chunkId, note_path AS notePath, title, chunk_text AS chunkText, distance, modified
  FROM (SELECT chunk_id, distance FROM vec_chunks WHERE embedding MATCH ? AND k = ? ${where})
  JOIN note_chunks ON note_chunks.id = chunk_id JOIN notes ON path = note_path
  ORDER BY distance`
const NEAREST = nearest()
/** "0" follows "/" in the order of texts. */
const NEAREST_IN_FOLDER = nearest(
  "AND chunk_id IN (SELECT id FROM note_chunks WHERE note_path > ? || '/' AND note_path < ? || '0')",
)

interface Neighbour extends Omit<SimilarChunk, 'similarity'> {
  distance: number
}

/** The nearest notes, each with its best chunk. A failed search is logged and finds nothing. */
function findSimilar(connection: Connection, vector: Float32Array, limit = 10, folder?: string | null): SimilarChunk[] {
  try {
    const bytes = Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength)
    const range = folder ? Array.from({ length: 2 }, () => folder.replace(/\/$/, '')) : []
    const chunks = connection
      .prepare<unknown[], Neighbour>(folder ? NEAREST_IN_FOLDER : NEAREST)
      .all(bytes, Math.min(limit, MOST_NEIGHBOURS), ...range)
    const best = new Map<string, SimilarChunk>()
    for (const { distance, ...chunk } of chunks)
      if (!best.has(chunk.notePath)) best.set(chunk.notePath, { ...chunk, similarity: 1 - distance / 2 })
    return [...best.values()]
  } catch (error) {
    console.error('[VectorStore] findSimilar error:', error)
    return []
  }
}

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
  }
}
