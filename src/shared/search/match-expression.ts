/** A pasted page has hundreds of words, and each is a search of its own through the whole index. */
const MOST_WORDS = 30

/**
 * A full-text query that finds every word, also one that is only begun; empty when the text holds no word.
 * Words are quoted, so that no sign is read as an operator.
 */
export function matchExpression(text: string): string {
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
      .map((word) => `"${word}"*`)
      .join(' OR ')
  )
}

/** The word index knows the words of a folder's path, too, so that hits elsewhere are hardly looked at. */
export const matchInFolder = (expression: string, folder: string): string =>
  `(${expression}) AND path : "${folder.replaceAll('"', ' ')}"`

/** The folder comes twice, without a slash at its end. "0" follows "/" in the order of texts. */
export const PATH_IN_FOLDER = "AND path > ? || '/' AND path < ? || '0'"
