import type { AutoTagSuggestion } from './suggestion.ts'
import { WordNumbers } from './word-numbers.ts'
import { readTellingWords } from './words.ts'

/** Words in fewer notes suggest no tags, since a single note would decide. */
const FEWEST_NOTES = 5
/** A tag counts for a word only if at least this share of the word's notes has the tag. */
const LOWEST_RATIO = 0.2
const MOST_DISTINCTIVE = 5

interface TaggedNote {
  tags: number[]
  words: Uint32Array
}

/**
 * Counts how often words occur in the vault, and together with which of the user's tags. Words and tags are stored as
 * numbers.
 */
export class VaultStatistics {
  private notes = 0
  private readonly words = new WordNumbers()
  /** For each word, the number of notes that contain it. */
  private readonly notesWith: number[] = []
  /**
   * For each word, the last counted note that contains it. After `finish`, how often the word occurs in the current
   * text, and 0 between two texts.
   */
  private readonly met: number[] = []
  private tagged: TaggedNote[] = []
  /** For each word, its rarity in the vault. */
  private rarities = new Float64Array()
  /** The tags that often come with each word, one word after the other. `ratios` says at the same index how often. */
  private readonly companions: number[] = []
  private readonly ratios: number[] = []
  /**
   * For each word, the index of its first entry in `companions`. Its entries end where those of the next word begin.
   */
  private companionStarts = new Uint32Array()
  private readonly tagNames: string[] = []
  private readonly tagNumbers = new Map<string, number>()
  /**
   * For each tag, how often it occurs in the current count. `sums` holds the sum of its ratios. Both are 0 between two
   * counts.
   */
  private metTags = new Uint32Array()
  private sums = new Float64Array()

  add(text: string, tagNames: readonly string[]): void {
    const note = ++this.notes
    const found: number[] = []
    readTellingWords(text.toLowerCase(), (first, second) => {
      const word = this.words.findOrAdd(first, second)
      if (this.met[word] === note) return
      this.met[word] = note
      this.notesWith[word] = (this.notesWith[word] ?? 0) + 1
      found.push(word)
    })
    if (tagNames.length === 0) return
    this.tagged.push({ tags: tagNames.map((name) => this.numberOf(name)), words: Uint32Array.from(found) })
  }

  private numberOf(tagName: string): number {
    let number = this.tagNumbers.get(tagName)
    if (number === undefined) this.tagNumbers.set(tagName, (number = this.tagNames.push(tagName) - 1))
    return number
  }

  /** Works out the tags of each word, once all notes are added. */
  finish(): void {
    this.met.fill(0)
    this.rarities = Float64Array.from(this.notesWith, (notes) => Math.log(this.notes / notes))
    this.companionStarts = new Uint32Array(this.notesWith.length + 1)
    const metTags = (this.metTags = new Uint32Array(this.tagNames.length))
    this.sums = new Float64Array(this.tagNames.length)
    const byWord = this.taggedNotesByWord()
    for (let word = 0; word < this.notesWith.length; word++) {
      const notes = byWord.get(word) ?? []
      const found: number[] = []
      for (const { tags } of notes) for (const tag of tags) if (metTags[tag]!++ === 0) found.push(tag)
      for (const tag of found) {
        const ratio = metTags[tag]! / notes.length
        metTags[tag] = 0
        if (ratio < LOWEST_RATIO) continue
        this.companions.push(tag)
        this.ratios.push(ratio)
      }
      this.companionStarts[word + 1] = this.companions.length
    }
    this.tagged = []
  }

  private taggedNotesByWord(): Map<number, TaggedNote[]> {
    const byWord = new Map<number, TaggedNote[]>()
    for (const note of this.tagged) {
      for (const word of note.words) {
        if (this.notesWith[word]! < FEWEST_NOTES) continue
        const notes = byWord.get(word)
        if (notes) notes.push(note)
        else byWord.set(word, [note])
      }
    }
    return byWord
  }

  /**
   * Suggests words that are frequent in this text and rare in other notes, and tags that the user gives to notes with
   * the same words.
   */
  suggest(lower: string): { distinctive: AutoTagSuggestion[]; companions: AutoTagSuggestion[] } {
    const { met } = this
    const words: number[] = []
    const places: number[] = []
    let length = 0
    readTellingWords(lower, (first, second, start, end) => {
      length++
      const word = this.words.find(first, second)
      if (word === undefined || met[word]!++ > 0) return
      words.push(word)
      places.push(start, end)
    })
    const textOf = (index: number) => lower.slice(places[2 * index], places[2 * index + 1])
    const distinctive = this.distinctiveAmong(words, length, textOf)
    for (const word of words) met[word] = 0
    return { distinctive, companions: this.companionsOf(words) }
  }

  private distinctiveAmong(
    words: readonly number[],
    length: number,
    textOf: (index: number) => string,
  ): AutoTagSuggestion[] {
    const best: { index: number; score: number }[] = []
    for (const [index, word] of words.entries()) {
      const score = (this.met[word]! / length) * this.rarities[word]!
      if (score <= 0.01 || (best.length === MOST_DISTINCTIVE && score <= best.at(-1)!.score)) continue
      const place = best.findIndex((other) => other.score < score)
      best.splice(place === -1 ? best.length : place, 0, { index, score })
      if (best.length > MOST_DISTINCTIVE) best.pop()
    }
    return best.map(({ index, score }) => ({
      tag: textOf(index),
      source: 'tfidf',
      confidence: Math.min(0.85, (0.85 * score) / best[0]!.score),
    }))
  }

  private companionsOf(words: readonly number[]): AutoTagSuggestion[] {
    const { companions, ratios, companionStarts, metTags, sums } = this
    const close: number[] = []
    for (const word of words) {
      for (let at = companionStarts[word]!; at < companionStarts[word + 1]!; at++) {
        const tag = companions[at]!
        if (metTags[tag]!++ === 0) close.push(tag)
        sums[tag]! += ratios[at]!
      }
    }
    const found: AutoTagSuggestion[] = []
    for (const tag of close) {
      const average = sums[tag]! / metTags[tag]!
      if (metTags[tag]! >= 2 && average > 0.3)
        found.push({ tag: this.tagNames[tag]!, source: 'cooccurrence', confidence: Math.min(0.8, average) })
      metTags[tag] = sums[tag] = 0
    }
    return found
  }
}
