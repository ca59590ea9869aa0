import { withoutFrontMatter } from '#shared/markdown'
import { computeFinalScores, type AutoTagSuggestion } from './auto-tags/suggestion.ts'
import { createTagMatcher } from './auto-tags/tag-matcher.ts'
import { suggestFromEntities, suggestFromHeadings, suggestFromTitle } from './auto-tags/text-suggesters.ts'
import { VaultStatistics } from './auto-tags/vault-statistics.ts'
import { isTelling } from './auto-tags/words.ts'

export { type AutoTagSuggestion } from './auto-tags/suggestion.ts'

interface Accessors {
  getAllTags(): { name: string }[]
  getTagsForNote(path: string): string[]
  /** Returns about `most` notes, spread over the vault. */
  iterateFtsContent(most?: number): Iterable<{ path: string; content: string }>
}

/** With more notes than this, the shares of words and tags hardly change, but time and memory grow. */
const MOST_NOTES = 2500

/**
 * Suggests tags for notes from their words, without any service. It learns the words and tags of the vault when the
 * first note comes, and doesn't update them afterwards.
 */
export function createAutoTagger({ getAllTags, getTagsForNote, iterateFtsContent }: Accessors) {
  let findTags: ((lower: string) => string[]) | undefined
  let statistics: VaultStatistics | undefined

  function readVault(): VaultStatistics {
    const gathered = new VaultStatistics()
    try {
      for (const { path, content } of iterateFtsContent(MOST_NOTES)) gathered.add(content, getTagsForNote(path))
    } catch (error) {
      console.error('[AutoTag] Error reading the vault:', error)
    }
    gathered.finish()
    return gathered
  }

  function initVaultIndex(): void {
    findTags ??= createTagMatcher(
      getAllTags()
        .map(({ name }) => name)
        .filter(isTelling),
    )
    statistics ??= readVault()
  }

  function runHeuristicTagging(text: string, title: string): AutoTagSuggestion[] {
    initVaultIndex()
    const body = withoutFrontMatter(text)
    const lower = body.toLowerCase()
    const { distinctive, companions } = statistics!.suggest(lower)
    return [
      ...findTags!(lower).map((tag): AutoTagSuggestion => ({ tag, source: 'propagation', confidence: 0.85 })),
      ...suggestFromHeadings(body),
      ...distinctive,
      ...suggestFromEntities(body),
      ...companions,
      ...suggestFromTitle(title),
    ]
  }

  return {
    initVaultIndex,
    runHeuristicTagging,
    /** The best tags for a note, merged. */
    suggestTags: (text: string, title: string): AutoTagSuggestion[] =>
      computeFinalScores(runHeuristicTagging(text, title)),
  }
}
