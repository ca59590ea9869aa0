import type { AutoTagSuggestion } from './suggestion.ts'
import { bareWord, isTagWord, slugifyTag, tokenizeForTags } from './words.ts'

/** Suggestions from the words of one note alone. */

const HEADING = /^(#{1,3})[^\S\n]+(\S.*)$/gm
const HEADING_CONFIDENCE = [0.9, 0.7, 0.5]

export function suggestFromHeadings(body: string): AutoTagSuggestion[] {
  const found = new Map<string, AutoTagSuggestion>()
  const add = (text: string, confidence: number) => {
    const tag = slugifyTag(text)
    if (tag && !found.has(tag)) found.set(tag, { tag, source: 'heading', confidence })
  }
  for (const [, marks, title] of body.matchAll(HEADING)) {
    const confidence = HEADING_CONFIDENCE[marks!.length - 1]!
    const words = title!.split(/\s+/).map(bareWord).filter(isTagWord)
    for (const word of words) add(word, confidence)
    if (words.length >= 2 && words.length <= 4) add(words.join('-'), 0.9 * confidence)
  }
  return [...found.values()]
}

export function suggestFromTitle(title: string): AutoTagSuggestion[] {
  return tokenizeForTags(title).map((word) => ({ tag: word, source: 'heading', confidence: 0.6 }))
}

/** Capitalised words that name nothing. */
const ENTITY_STOP_WORDS: ReadonlySet<string> = new Set(
  `monday tuesday wednesday thursday friday saturday sunday january february march april may june july august september
  october november december the this that these those here there however also but yet so note see fig table chapter
  section example step part item point conclusion introduction summary overview background context question answer
  problem solution result update`.split(/\s+/),
)

const CAPITALISED = /^\p{Lu}\p{M}*\p{Ll}/u

/** Names: capitalised words inside a sentence, taken together while they follow each other. */
export function suggestFromEntities(body: string): AutoTagSuggestion[] {
  const found = new Map<string, AutoTagSuggestion>()
  const add = (words: string[]) => {
    const tag = slugifyTag(words.join(' '))
    if (!tag || found.has(tag) || words.some((word) => ENTITY_STOP_WORDS.has(word.toLowerCase()))) return
    found.set(tag, { tag, source: 'entity', confidence: words.length > 1 ? 0.7 : 0.6 })
  }
  for (const sentence of body.split(/[.!?\n]+/)) {
    if (sentence.trim().length < 5) continue
    let phrase: string[] = []
    // The first word is capitalised in any sentence.
    for (const word of sentence.trim().split(/\s+/).slice(1)) {
      if (CAPITALISED.test(word)) {
        phrase.push(bareWord(word))
      } else if (phrase.length > 0) {
        add(phrase)
        phrase = []
      }
    }
    if (phrase.length > 0) add(phrase)
  }
  return [...found.values()]
}
