import type { AutoTagSuggestion } from './suggestion.ts'
import { slugifyTag, tokenizeForTags } from './words.ts'

/** Words in fewer notes suggest no tags: one note would decide. */
const FEWEST_NOTES = 5
/** Tags that share a word less often than this have nothing to do with it. */
const LOWEST_RATIO = 0.2

/** How often words occur in the vault, and with which of the user's tags. */
export class VaultStatistics {
  private notes = 0
  private readonly notesWithWord = new Map<string, number>()
  /** For each word the tagged notes that hold it; emptied by `finish`. */
  private readonly taggedNotes = new Map<string, number[]>()
  private readonly tagsOfNotes: (readonly string[])[] = []
  /** For each word the tags that go with it, and how often. */
  private readonly companions = new Map<string, [tag: string, ratio: number][]>()

  get isEmpty(): boolean {
    return this.notes === 0
  }

  add(text: string, tags: readonly string[]): void {
    this.notes++
    const note = tags.length > 0 ? this.tagsOfNotes.push(tags) - 1 : -1
    for (const word of new Set(tokenizeForTags(text))) {
      this.notesWithWord.set(word, (this.notesWithWord.get(word) ?? 0) + 1)
      if (note === -1) continue
      const members = this.taggedNotes.get(word)
      if (members) members.push(note)
      else this.taggedNotes.set(word, [note])
    }
  }

  /** Counts the tags of each word; yields between words, since all of them together take long. */
  *finish(): Generator<void> {
    for (const [word, members] of this.taggedNotes) {
      this.taggedNotes.delete(word)
      if (this.notesWithWord.get(word)! < FEWEST_NOTES) continue
      const counts = new Map<string, number>()
      for (const note of members) {
        for (const tag of this.tagsOfNotes[note]!) counts.set(tag, (counts.get(tag) ?? 0) + 1)
      }
      const close = Array.from(counts, ([tag, count]): [string, number] => [tag, count / members.length])
      const kept = close.filter(([, ratio]) => ratio >= LOWEST_RATIO)
      if (kept.length > 0) this.companions.set(word, kept)
      yield
    }
    this.tagsOfNotes.length = 0
  }

  /** Words that are frequent here and rare elsewhere. */
  suggestDistinctiveWords(words: readonly string[]): AutoTagSuggestion[] {
    const counts = new Map<string, number>()
    for (const word of words) counts.set(word, (counts.get(word) ?? 0) + 1)
    const scores: [word: string, score: number][] = []
    for (const [word, count] of counts) {
      const known = this.notesWithWord.get(word)
      if (!known) continue
      const score = (count / words.length) * Math.log(Math.max(this.notes, 1) / known)
      if (score > 0.01) scores.push([word, score])
    }
    scores.sort(([, one], [, other]) => other - one)
    const best = scores[0]?.[1] ?? 1
    return scores
      .slice(0, 5)
      .map(([word, score]): AutoTagSuggestion => ({
        tag: slugifyTag(word),
        source: 'tfidf',
        confidence: Math.min(0.85, (0.85 * score) / best),
      }))
      .filter(({ tag }) => tag.length >= 3)
  }

  /** Tags that the user gives to notes with the same words. */
  suggestCompanions(words: readonly string[]): AutoTagSuggestion[] {
    const support = new Map<string, { sum: number; words: number }>()
    for (const word of new Set(words)) {
      for (const [tag, ratio] of this.companions.get(word) ?? []) {
        const known = support.get(tag) ?? { sum: 0, words: 0 }
        support.set(tag, { sum: known.sum + ratio, words: known.words + 1 })
      }
    }
    const found: AutoTagSuggestion[] = []
    for (const [tag, { sum, words: count }] of support) {
      const average = sum / count
      if (count >= 2 && average > 0.3) found.push({ tag, source: 'cooccurrence', confidence: Math.min(0.8, average) })
    }
    return found
  }
}
