import type { AskBrainSource } from '#shared/channels/ask-brain.ts'
import { citedSourceIds } from '#shared/citations.ts'
import type { RetrievedNote } from '../retrieval/index.ts'
import { toAskBrainSource } from './context-message.ts'

/** Shorter titles stand in an answer by chance. */
const SHORTEST_TITLE = 3

/**
 * Returns the notes that the answer cites. If there are none, returns those whose titles it contains, and otherwise the
 * best results of the search.
 */
export function selectCitedSources(
  answer: string,
  notes: readonly RetrievedNote[],
  withoutCitation = 3,
): AskBrainSource[] {
  const sources = notes.map(toAskBrainSource)
  const byId = new Map(sources.map((source) => [source.sourceId!.toUpperCase(), source]))
  const cited = citedSourceIds(answer).flatMap((id) => byId.get(id) ?? [])
  if (cited.length > 0) return cited
  const lowered = answer.toLowerCase()
  const named = sources.filter(({ title }) => title.length >= SHORTEST_TITLE && lowered.includes(title.toLowerCase()))
  return named.length > 0 ? named : sources.slice(0, withoutCitation)
}
