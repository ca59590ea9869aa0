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

/** Merges suggestions of the same tag, which strengthen each other, and keeps the best. */
export function computeFinalScores(suggestions: readonly AutoTagSuggestion[]): AutoTagSuggestion[] {
  const groups = new Map<string, AutoTagSuggestion[]>()
  for (const suggestion of suggestions) {
    const tag = suggestion.tag.toLowerCase()
    groups.set(tag, [...(groups.get(tag) ?? []), suggestion])
  }
  return Array.from(groups, ([tag, group]) => {
    let sum = 0
    let weights = 0
    let strongest = group[0]!
    for (const suggestion of group) {
      const weight = TAG_SOURCE_WEIGHTS[suggestion.source] ?? OTHER_WEIGHT
      sum += suggestion.confidence * weight
      weights += weight
      if (suggestion.confidence > strongest.confidence) strongest = suggestion
    }
    const confidence = Math.min(sum / weights + Math.min(0.1 * group.length, 0.3), 1)
    return { tag, source: strongest.source, confidence }
  })
    .filter(({ confidence }) => confidence >= LOWEST_SCORE)
    .sort((one, other) => other.confidence - one.confidence)
    .slice(0, MOST_TAGS)
}
