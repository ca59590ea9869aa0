import type { AutoTagSuggestion } from './suggestion.ts'
import { slugifyTag, tokenizeForTags } from './words.ts'

/** Words in fewer notes suggest no tags: one note would decide. */
const FEWEST_NOTES = 5
/** Tags that share a word less often than this have nothing to do with it. */
const LOWEST_RATIO = 0.2
const MOST_DISTINCTIVE = 5

interface Word {
  text: string
  /** How many notes hold it. */
  notes: number
  /** The tagged ones among them; emptied by `finish`. */
  tagged: (readonly number[])[]
  /** The tags that go with it, and at the same places how often. */
  companions: readonly number[]
  ratios: readonly number[]
  /** How often it was met in the current text; 0 between two. */
  met: number
}

const NONE: never[] = []

/** A longer word cut out of a text is only a reference into it, and would keep all of it in memory. */
const copyOf = (word: string): string => Buffer.from(word).toString()

/** How often words occur in the vault, and with which of the user's tags, which are numbers here. */
export class VaultStatistics {
  private notes = 0
  private readonly words = new Map<string, Word>()
  private readonly tagNames: string[] = []
  private readonly tagNumbers = new Map<string, number>()
  /** For each tag, how often it was met in the current count, and with which ratios; 0 between two. */
  private met = new Uint32Array()
  private sums = new Float64Array()

  get isEmpty(): boolean {
    return this.notes === 0
  }

  add(text: string, tagNames: readonly string[]): void {
    this.notes++
    const tags = tagNames.map((name) => this.numberOf(name))
    for (const token of tokenizeForTags(text)) {
      let word = this.words.get(token)
      if (!word) {
        const own = copyOf(token)
        word = { text: own, notes: 0, tagged: [], companions: NONE, ratios: NONE, met: 0 }
        this.words.set(own, word)
      }
      // Until `finish` this is the last note that holds it.
      if (word.met === this.notes) continue
      word.met = this.notes
      word.notes++
      if (tags.length > 0) word.tagged.push(tags)
    }
  }

  private numberOf(tagName: string): number {
    let number = this.tagNumbers.get(tagName)
    if (number === undefined) this.tagNumbers.set(tagName, (number = this.tagNames.push(tagName) - 1))
    return number
  }

  /** Counts the tags of each word; yields between words, since all of them together take long. */
  *finish(): Generator<void> {
    const met = (this.met = new Uint32Array(this.tagNames.length))
    this.sums = new Float64Array(this.tagNames.length)
    for (const word of this.words.values()) {
      const { notes, tagged } = word
      word.tagged = NONE
      word.met = 0
      if (notes < FEWEST_NOTES || tagged.length === 0) continue
      const found: number[] = []
      for (const tags of tagged) for (const tag of tags) if (met[tag]!++ === 0) found.push(tag)
      word.companions = found.filter((tag) => met[tag]! / tagged.length >= LOWEST_RATIO)
      word.ratios = word.companions.map((tag) => met[tag]! / tagged.length)
      for (const tag of found) met[tag] = 0
      yield
    }
  }

  /** Words that are frequent here and rare elsewhere, and tags that the user gives to notes with the same words. */
  suggest(tokens: readonly string[]): { distinctive: AutoTagSuggestion[]; companions: AutoTagSuggestion[] } {
    // Looked up once for both, since that takes longest.
    const words: Word[] = []
    for (const token of tokens) {
      const word = this.words.get(token)
      if (word && word.met++ === 0) words.push(word)
    }
    const distinctive = this.distinctiveAmong(words, tokens.length)
    for (const word of words) word.met = 0
    return { distinctive, companions: this.companionsOf(words) }
  }

  private distinctiveAmong(words: readonly Word[], length: number): AutoTagSuggestion[] {
    const best: { text: string; score: number }[] = []
    for (const { text, notes, met } of words) {
      const score = (met / length) * Math.log(this.notes / notes)
      if (score <= 0.01 || (best.length === MOST_DISTINCTIVE && score <= best.at(-1)!.score)) continue
      const place = best.findIndex((other) => other.score < score)
      best.splice(place === -1 ? best.length : place, 0, { text, score })
      if (best.length > MOST_DISTINCTIVE) best.pop()
    }
    return best
      .map(({ text, score }): AutoTagSuggestion => ({
        tag: slugifyTag(text),
        source: 'tfidf',
        confidence: Math.min(0.85, (0.85 * score) / best[0]!.score),
      }))
      .filter(({ tag }) => tag.length >= 3)
  }

  private companionsOf(words: readonly Word[]): AutoTagSuggestion[] {
    const { met, sums } = this
    const close: number[] = []
    for (const { companions, ratios } of words) {
      for (let at = 0; at < companions.length; at++) {
        const tag = companions[at]!
        if (met[tag]!++ === 0) close.push(tag)
        sums[tag]! += ratios[at]!
      }
    }
    const found: AutoTagSuggestion[] = []
    for (const tag of close) {
      const average = sums[tag]! / met[tag]!
      if (met[tag]! >= 2 && average > 0.3)
        found.push({ tag: this.tagNames[tag]!, source: 'cooccurrence', confidence: Math.min(0.8, average) })
      met[tag] = sums[tag] = 0
    }
    return found
  }
}
