import { WordNumbers } from './word-numbers.ts'
import { readWords, UNDERSCORE } from './words.ts'

const ONE_WORD = /^[\p{L}\p{M}\p{N}]+(?:_+[\p{L}\p{M}\p{N}]+)*$/u
const NEXT_WORD = /[-/ ]([\p{L}\p{M}\p{N}_]+)/uy
const JOINT = /[-/]/

/** Longer tags are pasted by mistake. Their patterns would be too large, and nobody wants them suggested. */
const LONGEST_TAG = 200

interface Known {
  tag: string
  order: number
  pattern: RegExp
}

/** A pattern for the tag, in which each "-" and "/" may also be the other sign, a space or nothing. */
function patternOf(tag: string): string {
  return tag
    .split(JOINT)
    .map((part) => part.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
    .join('[-/ ]?')
}

/**
 * Finds the user's tags in a text, and reads the text once however many tags there are. The tag "machine-learning" is
 * found in "machine learning", "machine/learning" and "machinelearning".
 */
export function createTagMatcher(tags: readonly string[]): (lower: string) => string[] {
  /** The tags by their letters, without signs between them. */
  const whole = new Map<string, Known[]>()
  /**
   * The beginnings of all tags, up to each sign within them. The search goes on in the text only while it has found one
   * of these.
   */
  const beginnings = new Set<string>()
  const firstWords = new WordNumbers()
  /** Tags that contain spaces or unusual signs. They are rare, so each is searched by itself. */
  const others: Known[] = []

  for (const [order, tag] of [...new Set(tags)].entries()) {
    const lower = tag.toLowerCase()
    const parts = lower.split(JOINT).filter(Boolean)
    if (parts.length === 0 || tag.length > LONGEST_TAG) continue
    if (!parts.every((part) => ONE_WORD.test(part))) {
      const pattern = new RegExp(`(?<![\\p{L}\\p{N}_])${patternOf(lower)}(?![\\p{L}\\p{N}_])`, 'u')
      others.push({ tag, order, pattern })
      continue
    }
    let letters = ''
    for (const part of parts) beginnings.add((letters += part))
    const known = { tag, order, pattern: new RegExp(`^${patternOf(lower)}$`, 'u') }
    const alike = whole.get(letters)
    if (alike) alike.push(known)
    else whole.set(letters, [known])
  }

  readWords([...beginnings].join(' '), UNDERSCORE, (first, second) => firstWords.findOrAdd(first, second))

  /** Adds the tags that begin at this word. */
  function follow(lower: string, start: number, end: number, found: Set<Known>): void {
    let letters = lower.slice(start, end)
    let written = letters
    NEXT_WORD.lastIndex = end
    while (beginnings.has(letters)) {
      for (const known of whole.get(letters) ?? []) {
        if (!found.has(known) && (written === letters || known.pattern.test(written))) found.add(known)
      }
      const next = NEXT_WORD.exec(lower)
      if (!next) break
      letters += next[1]
      written += next[0]
    }
  }

  return (lower) => {
    const found = new Set<Known>()
    if (whole.size > 0) {
      readWords(lower, UNDERSCORE, (first, second, start, end) => {
        if (firstWords.find(first, second) === undefined) return
        if (lower[start - 1] !== '_' && lower[end] !== '_') follow(lower, start, end, found)
      })
    }
    for (const known of others) if (known.pattern.test(lower)) found.add(known)
    return [...found].sort((one, other) => one.order - other.order).map(({ tag }) => tag)
  }
}
