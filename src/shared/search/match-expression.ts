/**
 * A full-text query that finds every word, also one that is only begun; empty when the text holds no word.
 * Words are quoted, so that no sign is read as an operator.
 */
export function matchExpression(text: string, wanted: 'any' | 'all' = 'any'): string {
  return text
    .replace(/["*-]/g, ' ')
    .split(/\s+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word))
    .map((word) => `"${word}"*`)
    .join(wanted === 'any' ? ' OR ' : ' ')
}

/** The word index knows the words of a folder's path, too, so that hits elsewhere are hardly looked at. */
export const matchInFolder = (expression: string, folder: string): string =>
  `(${expression}) AND path : "${folder.replaceAll('"', ' ')}"`

/** The folder comes twice, without a slash at its end. "0" follows "/" in the order of texts. */
export const PATH_IN_FOLDER = "AND path > ? || '/' AND path < ? || '0'"
