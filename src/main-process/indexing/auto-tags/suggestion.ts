import { isInlineTag } from '#shared/markdown/index.ts'

type TagSource = 'propagation' | 'heading' | 'tfidf' | 'entity' | 'cooccurrence' | 'ai'

export interface AutoTagSuggestion {
  tag: string
  source: TagSource
  /** 0 to 1. */
  confidence: number
}

const TAG_SOURCE_WEIGHTS: Record<TagSource, number> = {
  propagation: 1,
  tfidf: 0.9,
  cooccurrence: 0.8,
  heading: 0.7,
  entity: 0.6,
  ai: 1,
}

const OTHER_WEIGHT = 0.5
const LOWEST_SCORE = 0.5
const MOST_TAGS = 10

/**
 * Merges suggestions of the same tag into a stronger one, and keeps the best of those that can be written into the note:
 * "#2024" is no tag.
 */
export function computeFinalScores(suggestions: readonly AutoTagSuggestion[]): AutoTagSuggestion[] {
  const groups = new Map<string, { strongest: AutoTagSuggestion; sum: number; weights: number; count: number }>()
  for (const suggestion of suggestions) {
    const tag = suggestion.tag.toLowerCase()
    let group = groups.get(tag)
    if (!group) groups.set(tag, (group = { strongest: suggestion, sum: 0, weights: 0, count: 0 }))
    const weight = TAG_SOURCE_WEIGHTS[suggestion.source] ?? OTHER_WEIGHT
    group.sum += suggestion.confidence * weight
    group.weights += weight
    group.count++
    if (suggestion.confidence > group.strongest.confidence) group.strongest = suggestion
  }
  return Array.from(groups, ([tag, { strongest, sum, weights, count }]) => ({
    tag,
    source: strongest.source,
    confidence: Math.min(sum / weights + Math.min(0.1 * count, 0.3), 1),
  }))
    .filter(({ tag, confidence }) => confidence >= LOWEST_SCORE && isInlineTag(tag))
    .sort((one, other) => other.confidence - one.confidence)
    .slice(0, MOST_TAGS)
}
