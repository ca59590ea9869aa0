import type { SemanticSearchResult } from '#shared/channels/assistant.ts'
import type { SearchHit } from '../database/repositories/search-notes.ts'
import type { IndexReader } from './reader/index-reader.ts'

const FUSION = 60
const SNIPPET_LENGTH = 200

const scoreAt = (position: number) => 1 / (FUSION + 1 + position)

/** One list of what was found by words and what is near in meaning; a note found by both rises above the others. */
export async function hybridSearch(
  { findSimilar }: Pick<IndexReader, 'findSimilar'>,
  vector: Float32Array,
  byWords: readonly SearchHit[],
  limit = 10,
  folder?: string | null,
): Promise<SemanticSearchResult[]> {
  const found = new Map<string, SemanticSearchResult>()
  for (const [position, { path, title, snippet, modified }] of byWords.entries()) {
    const known = found.get(path)
    if (known) known.score += scoreAt(position)
    else found.set(path, { path, title, snippet, score: scoreAt(position), source: 'fts', modified })
  }
  const byMeaning = await findSimilar(vector, limit * 2, folder)
  for (const [position, { notePath: path, title, chunkText, modified }] of byMeaning.entries()) {
    const known = found.get(path)
    if (known) {
      known.score += scoreAt(position)
      known.source = 'both'
      continue
    }
    const snippet = chunkText.length > SNIPPET_LENGTH ? `${chunkText.slice(0, SNIPPET_LENGTH)}...` : chunkText
    found.set(path, { path, title, snippet, score: scoreAt(position), source: 'semantic', modified })
  }
  return [...found.values()].toSorted((one, other) => other.score - one.score).slice(0, limit)
}
