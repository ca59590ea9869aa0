const LONGEST_EXCERPT = 4000
const LEAD = 500

/** Where the words of a snippet stand in the note, with some text before them; else the note's beginning. */
export function excerptAroundSnippet(content: string, snippet: string): string {
  const words = snippet.replaceAll('**', '').replaceAll('...', '').trim().toLowerCase()
  const position = words ? content.toLowerCase().indexOf(words) : -1
  const start = Math.max(0, position - LEAD)
  return content.slice(start, start + LONGEST_EXCERPT)
}

/** Chunks are older than the text when it was changed after its last indexing. */
function areCurrent(chunks: readonly string[], content: string): boolean {
  let last = 0
  return chunks.every((chunk) => {
    if (!chunk) return false
    // They stand in the text's order, so that a long note isn't searched from its start for each.
    let position = content.indexOf(chunk, last)
    if (position === -1) position = content.indexOf(chunk)
    last = Math.max(position, 0)
    return position !== -1
  })
}

/** What the model reads of a note: the pieces with the most words of the question, as far as there is room. */
export function buildNoteExcerpt(
  content: string,
  snippet: string,
  chunks: readonly string[],
  queryWords: readonly string[],
): string {
  if (chunks.length === 0 || !areCurrent(chunks, content)) return excerptAroundSnippet(content, snippet)
  const scored = chunks.map((text) => {
    const lowered = text.toLowerCase()
    return { text, score: queryWords.filter((word) => lowered.includes(word)).length }
  })
  let excerpt = ''
  for (const { text } of scored.toSorted((one, other) => other.score - one.score)) {
    if (excerpt.length + text.length > LONGEST_EXCERPT) break
    excerpt += excerpt ? `\n\n${text}` : text
  }
  return excerpt || excerptAroundSnippet(content, snippet)
}
