import { wordChangesBetween } from './join-texts.ts'

const COMPARING_MS = 2000

/**
 * Returns the lines that were written into a text since. Where a line also has older words, "…" stands for these.
 * Returns null if comparing the texts would take too long.
 */
export function newWordsIn(text: string, older: string): string | null {
  const start = performance.now()
  const changes = wordChangesBetween(older, text, { milliseconds: COMPARING_MS })
  // Out of time, the changes also hold older words.
  if (performance.now() - start >= COMPARING_MS) return null
  /** The parts of each line, older and newer ones in turn. */
  const lines: string[][] = [[]]
  const add = (part: string, isNew: boolean) => {
    for (const [at, piece] of part.split('\n').entries()) {
      if (at > 0) lines.push([])
      const line = lines.at(-1)!
      if (line.length % 2 !== Number(isNew)) line.push('')
      line.push(piece)
    }
  }
  let end = 0
  for (const { from, to, insert } of changes) {
    add(older.slice(end, from), false)
    add(insert, true)
    end = to
  }
  add(older.slice(end), false)

  const olderLines = new Set(older.split('\n').map((line) => line.trim()))
  const words = lines.flatMap((parts) => {
    const line = parts.join('').trim()
    if (!line) return ''
    // A line may only have been moved.
    if (olderLines.has(line) || !parts.some((part, at) => at % 2 && part.trim())) return []
    if (!parts.some((part, at) => at % 2 === 0 && part.trim())) return parts.join('').trimEnd()
    return parts
      .map((part, at) => (at % 2 ? part.trim() : part.trim() && '…'))
      .filter(Boolean)
      .join(' ')
  })
  const found = words
    .join('\n')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trim()
  // Somebody may be writing at the end: what comes next still fits there.
  return found && found + text.slice(text.trimEnd().length)
}
