import { sharpSpellings } from './sharp-s.ts'

/** A pasted page has hundreds of words, and each is a search of its own through the whole index. */
const MOST_WORDS = 30

const wordsOf = (text: string): string[] =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)

/** Roughly as the index does it, which takes "documentation" for "documents". */
const withoutEnding = (word: string) => word.replace(/(?:(?<=.{5})ations?|(?<=.{3})(?:ings?|ies|e[sd]|[sey]))$/, '')

/** Tells which words stand in a folder's path, and so in the path of all notes below it. */
function createLocationCheck(folder: string): (word: string) => boolean {
  const known = wordsOf(folder).map(withoutEnding)
  return (word) => wordsOf(word).every((part) => known.some((other) => other.startsWith(withoutEnding(part))))
}

function wordsToFind(text: string): string[] {
  const typed = text
    .replace(/["*-]/g, ' ')
    .toLowerCase()
    .split(/\s+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word))
  // In a pasted page, the longest are links and code: phrases that take seconds to look for, and tell little.
  const words =
    typed.length > MOST_WORDS ? typed.flatMap((word) => word.split(/[^\p{L}\p{N}\p{M}]+/u)).filter(Boolean) : typed
  // Long words say more, and stand in fewer notes.
  return [...new Set(words)].sort((one, other) => other.length - one.length).slice(0, MOST_WORDS)
}

/** Quoted, so that no sign is read as an operator, and found in longer words, too. */
const begun = (word: string) => `"${word}"*`

/**
 * A full-text query that finds every word, also one that is only begun; empty when the text holds no word.
 * The vault's own path says nothing about a note, so its words are searched in titles and texts alone.
 */
export function matchExpression(text: string, vault?: string | null): string {
  const isOfAllNotes = createLocationCheck(vault ?? '')
  return wordsToFind(text)
    .flatMap(sharpSpellings)
    .map((word) => `${isOfAllNotes(word) ? '{title content} : ' : ''}${begun(word)}`)
    .join(' OR ')
}

/** More words make a sentence. Its short ones are in every note, and take most of the time. */
const MOST_KEYWORDS = 3
const SHORTEST_IN_SENTENCE = 4

function tellingWords(text: string): string[] {
  const words = wordsToFind(text)
  const long = words.filter((word) => word.length >= SHORTEST_IN_SENTENCE)
  return (words.length > MOST_KEYWORDS && long.length ? long : words).flatMap(sharpSpellings)
}

/** Finds the notes with a word that tells what they were searched for; empty when the text holds no word. */
export const matchTelling = (text: string): string => {
  const words = tellingWords(text)
  return words.length ? `{title content} : (${words.map(begun).join(' OR ')})` : ''
}

/** Finds the chunks of notes by whole words; for those that are only begun, the whole notes are searched. */
export const matchInChunks = (text: string): string =>
  tellingWords(text)
    .map((word) => `"${word}"`)
    .join(' OR ')

/** Finds the words of a text side by side; null for a text without any. */
export function phraseOf(text: string): string | null {
  const words = text.match(/[\p{L}\p{M}\p{N}]+/gu)
  return words && `"${words.join(' ')}"`
}

/** So many other words may stand between the first and the last. */
const NEAR = 30
const MOST_WAYS = 16
/** A sentence; in a pasted page nobody looks for its very words. */
const LONGEST_PHRASE = 200

/**
 * Finds the notes in which all words stand near each other, in the title or the text. Those that hold the very words in
 * their order match twice, and so come first.
 */
export function matchTogether(text: string): string {
  let ways: string[][] = [[]]
  const words = wordsToFind(text)
  for (const word of words)
    ways = ways.flatMap((way) => sharpSpellings(word).map((spelling) => [...way, spelling])).slice(0, MOST_WAYS)
  const searches = ways.map((way) => {
    // Most words with an "ß" exist nowhere. The first word that is missing ends the search.
    const rareFirst = way.toSorted((one, other) => Number(other.includes('ß')) - Number(one.includes('ß')))
    return way.length > 1 ? `NEAR(${rareFirst.map(begun).join(' ')}, ${NEAR})` : rareFirst.map(begun).join('')
  })
  if (words.length > 1 && text.length <= LONGEST_PHRASE) searches.unshift(`${phraseOf(text)}*`)
  return `{title content} : (${searches.join(' OR ')})`
}

/** The word index knows the words of a folder's path, too, so that hits elsewhere are hardly looked at. */
export const matchInFolder = (expression: string, folder: string): string =>
  `(${expression}) AND path : "${folder.replaceAll('"', ' ')}"`

/** The folder comes twice, without a slash at its end. "0" follows "/" in the order of texts. */
export const PATH_IN_FOLDER = "AND path > ? || '/' AND path < ? || '0'"
