const word = /\S+/g

/** Counts what stands between blanks, so that a note has the same number of words wherever it is shown. */
export function countWords(text: string): number {
  let words = 0
  word.lastIndex = 0
  while (word.test(text)) words++
  return words
}
