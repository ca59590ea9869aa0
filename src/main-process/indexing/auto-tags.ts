import { withoutFrontMatter } from '#shared/markdown'
import { keepTurnShort } from '../vault/files/index.ts'
import { computeFinalScores, type AutoTagSuggestion } from './auto-tags/suggestion.ts'
import { createTagMatcher } from './auto-tags/tag-matcher.ts'
import { suggestFromEntities, suggestFromHeadings, suggestFromTitle } from './auto-tags/text-suggesters.ts'
import { VaultStatistics } from './auto-tags/vault-statistics.ts'
import { isTelling, tokenizeForTags } from './auto-tags/words.ts'

export { type AutoTagSuggestion } from './auto-tags/suggestion.ts'

interface Accessors {
  getAllTags(): { name: string }[]
  getTagsForNote(path: string): string[]
  /** About so many notes, spread over the vault. */
  iterateFtsContent(most?: number): Iterable<{ path: string; content: string }>
}

/** Shares of words and tags hardly change beyond this, while time and memory would go on growing. */
const MOST_NOTES = 10_000

/**
 * Suggests tags for notes from their words, without any service. What it knows of the vault stays as it was gathered,
 * until it is reset.
 */
export function createAutoTagger({ getAllTags, getTagsForNote, iterateFtsContent }: Accessors) {
  let findTags: ((text: string) => string[]) | undefined
  let statistics: VaultStatistics | undefined
  let gathering: Promise<void> | undefined
  let latest: VaultStatistics | undefined

  async function gather(): Promise<void> {
    const gathered = new VaultStatistics()
    latest = gathered
    for (const { path, content } of iterateFtsContent(MOST_NOTES)) {
      gathered.add(content, getTagsForNote(path))
      await keepTurnShort()
    }
    for (const _ of gathered.finish()) await keepTurnShort()
    if (latest === gathered && !gathered.isEmpty) statistics = gathered
  }

  function refreshTagVocabulary(): void {
    findTags = createTagMatcher(
      getAllTags()
        .map(({ name }) => name)
        .filter(isTelling),
    )
  }

  /** Reads the vault's words in short turns; until that is done, notes are tagged without them. */
  function initVaultIndex(): Promise<void> {
    gathering ??= gather().catch((error) => {
      gathering = undefined
      console.error('[AutoTag] Error reading the vault:', error)
    })
    return gathering
  }

  function runHeuristicTagging(text: string, title: string): AutoTagSuggestion[] {
    if (!findTags) refreshTagVocabulary()
    void initVaultIndex()
    const body = withoutFrontMatter(text)
    const known = statistics?.suggest(tokenizeForTags(body))
    return [
      ...findTags!(body).map((tag): AutoTagSuggestion => ({ tag, source: 'propagation', confidence: 0.85 })),
      ...suggestFromHeadings(body),
      ...(known?.distinctive ?? []),
      ...suggestFromEntities(body),
      ...(known?.companions ?? []),
      ...suggestFromTitle(title),
    ]
  }

  return {
    initVaultIndex,
    refreshTagVocabulary,
    resetVaultIndex(): void {
      findTags = undefined
      statistics = undefined
      latest = undefined
      gathering = undefined
    },
    runHeuristicTagging,
    /** The best tags for a note, merged. */
    suggestTags: (text: string, title: string): AutoTagSuggestion[] =>
      computeFinalScores(runHeuristicTagging(text, title)),
  }
}
