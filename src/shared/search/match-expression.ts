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
