import type { Connection } from '../../database/index.ts'
import { chunksWithin, type ChunkScope } from '../../database/repositories/search-notes.ts'

export interface SimilarChunk {
  chunkId: number
  notePath: string
  title: string
  chunkText: string
  /** From 0 to 1, for the same direction. */
  similarity: number
  modified: number | null
}

/** The vector extension refuses to return more. */
const MOST_NEIGHBOURS = 4096
/** A note has three or four chunks as a rule, which often lie near each other. */
const CHUNKS_PER_NOTE = 4

const nearest = (where = '') => `
  SELECT chunk_id AS chunkId, note_path AS notePath, title, chunk_text AS chunkText, distance, modified
  FROM (SELECT chunk_id, distance FROM vec_chunks WHERE embedding MATCH ? AND k = ? ${where})
  JOIN note_chunks ON note_chunks.id = chunk_id JOIN notes ON path = note_path
  ORDER BY distance`

interface Neighbour extends Omit<SimilarChunk, 'similarity'> {
  distance: number
}

/** The nearest notes, each with its best chunk. A failed search is logged and finds nothing. */
export function findSimilar(
  connection: Connection,
  vector: Float32Array,
  limit = 10,
  scope: ChunkScope = {},
): SimilarChunk[] {
  const best = new Map<string, SimilarChunk>()
  const bytes = Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength)
  const { where, params } = chunksWithin(scope)
  /** Searches the next nearest chunks of notes that were not found yet. Returns whether there may be more. */
  function findMore(): boolean {
    const count = Math.min((limit - best.size) * CHUNKS_PER_NOTE, MOST_NEIGHBOURS)
    const isAny = !where && best.size === 0
    const chosen = `SELECT id FROM note_chunks WHERE ${where || 'true'} AND note_path NOT IN (SELECT value FROM json_each(?))`
    const chunks = connection
      .prepare<unknown[], Neighbour>(nearest(isAny ? '' : `AND chunk_id IN (${chosen})`))
      .all(bytes, count, ...(isAny ? [] : [...params, JSON.stringify([...best.keys()])]))
    for (const { distance, ...chunk } of chunks)
      if (!best.has(chunk.notePath)) best.set(chunk.notePath, { ...chunk, similarity: 1 - distance / 2 })
    return chunks.length === count
  }
  try {
    while (best.size < limit && findMore());
  } catch (error) {
    console.error('[VectorStore] findSimilar error:', error)
  }
  return [...best.values()].slice(0, limit)
}
