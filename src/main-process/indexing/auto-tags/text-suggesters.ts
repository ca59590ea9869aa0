import type { AutoTagSuggestion } from './suggestion.ts'
import { bareWord, isTagWord, tokenizeForTags } from './words.ts'

/** Suggestions from the words of one note alone. */

const HEADING = /^(#{1,3})[^\S\n]+(\S.*)$/gm
const HEADING_CONFIDENCE = [0.9, 0.7, 0.5]

export function suggestFromHeadings(body: string): AutoTagSuggestion[] {
  const found = new Map<string, AutoTagSuggestion>()
  const add = (text: string, confidence: number) => {
    const tag = text.toLowerCase()
    if (!found.has(tag)) found.set(tag, { tag, source: 'heading', confidence })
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

/** Capitalised words that are no names. */
const ENTITY_STOP_WORDS: ReadonlySet<string> = new Set(
  `monday tuesday wednesday thursday friday saturday sunday january february march april may june july august september
  october november december the this that these those here there however also but yet so note see fig table chapter
  section example step part item point conclusion introduction summary overview background context question answer
  problem solution result update`.split(/\s+/),
)

/**
 * Matches capitalised words that follow each other in a sentence. The sentence's first word doesn't count, since it is
 * always capitalised.
 */
const NAMES = /\p{Lu}(?<=[^\s.!?][^\S\n]+\p{Lu})\p{M}*\p{Ll}[^\s.!?]*(?:[^\S\n]+\p{Lu}\p{M}*\p{Ll}[^\s.!?]*)*/gu
/** Matches the sentence around a place: the rest from there, and the part before as a group. */
const SENTENCE = /(?<=([^.!?\n]*))[^.!?\n]*/y

function isInShortSentence(body: string, place: number): boolean {
  SENTENCE.lastIndex = place
  const [after, before] = SENTENCE.exec(body)!
  return (before + after).trim().length < 5
}

export function suggestFromEntities(body: string): AutoTagSuggestion[] {
  const found = new Map<string, AutoTagSuggestion>()
  const tried = new Set<string>()
  for (const { 0: name, index } of body.matchAll(NAMES)) {
    if (tried.has(name) || (name.length === 2 && isInShortSentence(body, index))) continue
    tried.add(name)
    const words = name.split(/\s+/).map((word) => bareWord(word).toLowerCase())
    const tag = words.join('-')
    if (found.has(tag) || words.some((word) => ENTITY_STOP_WORDS.has(word))) continue
    found.set(tag, { tag, source: 'entity', confidence: words.length > 1 ? 0.7 : 0.6 })
  }
  return [...found.values()]
}
