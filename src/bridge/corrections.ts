/** Runs of letters with their combining marks, joined by single apostrophes or hyphens. */
const wordPattern = /^\p{L}[\p{L}\p{M}]*(?:['’-]\p{L}[\p{L}\p{M}]*)*$/u
const mostSuggestions = 5

/** What the editor may offer for a word; `correctionsOf` answers nothing for a word that is spelled right. */
export async function suggestCorrections(
  text: string,
  correctionsOf: (word: string) => Promise<string[]>,
): Promise<{ suggestions: string[] }> {
  const word = text.trim()
  if (word.length < 2 || word.length > 64 || !wordPattern.test(word)) return { suggestions: [] }
  const lowerCase = word.toLocaleLowerCase()
  const corrections = (await correctionsOf(word)).map((correction) => correction.trim())
  return {
    suggestions: corrections
      .filter((correction) => correction && correction.toLocaleLowerCase() !== lowerCase)
      .slice(0, mostSuggestions),
  }
}
