import type { SemanticSearchResult } from '#shared/channels/assistant.ts'
import { unspacedWords } from '#shared/search/index.ts'
import type { Connection } from '../../database/index.ts'
import {
  type ChunkScope,
  countWithChunks,
  searchAmong,
  searchChunks,
  type SearchHit,
} from '../../database/repositories/search-notes.ts'
import { findSimilar } from './find-similar.ts'
import { scoresOf } from './scores-of.ts'

const SNIPPET_LENGTH = 200
/** Notes that are no nearer have nothing to do with the question. */
const TOO_FAR = 0.65

export interface HybridSearch extends ChunkScope {
  query: string
  vector: Float32Array
  /** What `searchContent` has found, twice as many notes as are wanted. */
  byWords: readonly SearchHit[]
  limit: number
}

const shorten = (text: string) => (text.length > SNIPPET_LENGTH ? `${text.slice(0, SNIPPET_LENGTH)}...` : text)

/**
 * The one ranking of the search window and the assistant. First come the notes with the exact words in their order, then
 * those that are best by words and by meaning. Words that stand near each other count twice.
 */
export function hybridSearch(
  connection: Connection,
  { query, vector, byWords, limit, ...scope }: HybridSearch,
): SemanticSearchResult[] {
  const hits = new Map(byWords.map((hit) => [hit.path, hit]))
  const near = new Map(
    findSimilar(connection, vector, limit * 2, scope)
      .filter(({ similarity }) => similarity > TOO_FAR)
      .map((chunk) => [chunk.notePath, chunk]),
  )
  const isUnspaced = unspacedWords(query).length > 0
  // While most notes wait for their chunks, the few that have some would push out better ones.
  const ranksChunks = !isUnspaced && countWithChunks(connection, [...hits.keys()]) * 2 >= hits.size
  const byChunk = ranksChunks ? searchChunks(connection, query, limit * 2, scope) : []
  // A note counts by its best chunk. Only begun words, and notes that wait for their chunks, are found as a whole.
  const inChunks = new Set(byChunk)
  const asWhole = [...hits.keys()].map((path) => (inChunks.has(path) ? null : path))
  const together = byWords.filter(({ isTogether }) => isTogether).map(({ path }) => path)
  const scores = scoresOf<string>(byChunk, asWhole, [...near.keys()], together, together)
  const exact = byWords.filter(({ isPhrase }) => isPhrase).map(({ path }) => path)
  const fused = [...scores].toSorted(([, one], [, other]) => other - one).map(([path]) => path)
  const best = [...new Set([...exact, ...fused])].slice(0, limit)

  const withWords = isUnspaced ? hits : new Map(searchAmong(connection, query, best).map((hit) => [hit.path, hit]))
  return best.flatMap((path): SemanticSearchResult[] => {
    const chunk = near.get(path)
    const hit = withWords.get(path) ?? (chunk ? undefined : hits.get(path))
    const score = scores.get(path) ?? 0
    if (hit) {
      const { title, snippet, modified } = hit
      return [{ path, title, snippet, score, source: chunk ? 'both' : 'fts', modified }]
    }
    if (!chunk) return []
    const { title, chunkText, modified } = chunk
    return [{ path, title, snippet: shorten(chunkText), score, source: 'semantic', modified }]
  })
}
