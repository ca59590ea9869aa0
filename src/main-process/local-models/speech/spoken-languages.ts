import { findPauses, SAMPLE_RATE } from './spoken-stretches.ts'

/** Shorter pieces are often taken for a similar language. */
const SHORTEST_PIECE = 10 * SAMPLE_RATE
/** What somebody says in another language in passing stays with the rest. */
const SHORTEST_PART = 15 * SAMPLE_RATE

export interface LanguagePart {
  from: number
  to: number
  language: string
}

/** Returns the language of a sound. */
export type Detect = (sound: Float32Array) => string

/** Joins neighbours of the same language. */
function join(parts: readonly LanguagePart[]): LanguagePart[] {
  const joined: LanguagePart[] = []
  for (const part of parts) {
    const last = joined.at(-1)
    if (last?.language === part.language) last.to = part.to
    else joined.push({ ...part })
  }
  return joined
}

/** The language in which most was said. */
function mainLanguage(parts: readonly LanguagePart[]): string {
  const lengths = new Map<string, number>()
  for (const { from, to, language } of parts) lengths.set(language, (lengths.get(language) ?? 0) + to - from)
  return [...lengths].toSorted((one, other) => other[1] - one[1])[0]![0]
}

/**
 * Returns the parts of a recording that are in different languages. Null if it is all in one, which the engine finds by
 * itself.
 */
export function findLanguageParts(speech: Float32Array, detect: Detect): LanguagePart[] | null {
  const pauses = findPauses(speech)
  const ends = [speech.length]
  for (const pause of pauses.toReversed())
    if (ends[0]! - pause >= SHORTEST_PIECE && pause >= SHORTEST_PIECE) ends.unshift(pause)
  if (ends.length === 1) return null

  const pieces = ends.map((to, index): LanguagePart => {
    const from = ends[index - 1] ?? 0
    return { from, to, language: detect(speech.subarray(from, to)) }
  })
  const parts = join(pieces)
  // A piece may hold the last sentences of one language and the first of the next.
  const marks = [0, ...pauses, speech.length]
  const isSpoken = (language: string, from: number, to: number) => detect(speech.subarray(from, to)) === language
  for (const [index, right] of parts.entries()) {
    const left = parts[index - 1]
    if (!left) continue
    const start = marks.indexOf(right.from)
    let at = start
    while (marks[at - 1]! > left.from && isSpoken(right.language, marks[at - 1]!, marks[at]!)) at--
    if (at === start) while (marks[at + 1]! < right.to && isSpoken(left.language, marks[at]!, marks[at + 1]!)) at++
    left.to = right.from = marks[at]!
  }

  const main = mainLanguage(parts)
  const long = join(parts.map((part) => (part.to - part.from < SHORTEST_PART ? { ...part, language: main } : part)))
  return long.length === 1 ? null : long
}
