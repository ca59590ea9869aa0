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

/**
 * A full-text query that finds every word, also one that is only begun; empty when the text holds no word.
 * Words are quoted, so that no sign is read as an operator. The vault's own path says nothing about a note, so its
 * words are searched in titles and texts alone.
 */
export function matchExpression(text: string, vault?: string | null): string {
  const isOfAllNotes = createLocationCheck(vault ?? '')
  const words = text
    .replace(/["*-]/g, ' ')
    .toLowerCase()
    .split(/\s+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word))
  return (
    [...new Set(words)]
      // Long words say more, and stand in fewer notes.
      .sort((one, other) => other.length - one.length)
      .slice(0, MOST_WORDS)
      .flatMap(sharpSpellings)
      .map((word) => `${isOfAllNotes(word) ? '{title content} : ' : ''}"${word}"*`)
      .join(' OR ')
  )
}

/** The word index knows the words of a folder's path, too, so that hits elsewhere are hardly looked at. */
export const matchInFolder = (expression: string, folder: string): string =>
  `(${expression}) AND path : "${folder.replaceAll('"', ' ')}"`

/** The folder comes twice, without a slash at its end. "0" follows "/" in the order of texts. */
export const PATH_IN_FOLDER = "AND path > ? || '/' AND path < ? || '0'"
