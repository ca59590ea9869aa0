const WORDS = /([\p{L}\p{M}\p{N}_]+)/u
const ONE_WORD = /^[\p{L}\p{M}\p{N}_]+$/u
const JOINT = /[-/]/

interface Known {
  tag: string
  order: number
  pattern: RegExp
}

/** The tag where "-" and "/" may also be written as each other, as a blank or not at all. */
function patternOf(tag: string): string {
  return tag
    .split(JOINT)
    .map((part) => part.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
    .join('[-/ ]?')
}

/**
 * Finds a user's tags in a text, reading it once however many tags there are: "machine-learning" is found in
 * "machine learning", "machine/learning" and "machinelearning".
 */
export function createTagMatcher(tags: readonly string[]): (text: string) => string[] {
  /** Tags by their letters alone. */
  const whole = new Map<string, Known[]>()
  /** What the letters of a tag begin with, up to each joint: the text is followed only along these. */
  const beginnings = new Set<string>()
  /** Tags with blanks or signs within, which are rare, are looked for one by one. */
  const others: Known[] = []

  for (const [order, tag] of [...new Set(tags)].entries()) {
    const lower = tag.toLowerCase()
    const parts = lower.split(JOINT).filter(Boolean)
    if (parts.length === 0) continue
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

  return (text) => {
    if (whole.size === 0 && others.length === 0) return []
    const lower = text.toLowerCase()
    const found = new Set<Known>()
    // Gaps at even places, words at odd ones.
    const pieces = lower.split(WORDS)
    for (let first = 1; first < pieces.length; first += 2) {
      let letters = pieces[first]!
      let written = letters
      for (let at = first; beginnings.has(letters);) {
        for (const known of whole.get(letters) ?? []) {
          if (!found.has(known) && (at === first || known.pattern.test(written))) found.add(known)
        }
        const gap = pieces[at + 1]!
        if (gap !== '-' && gap !== '/' && gap !== ' ') break
        at += 2
        letters += pieces[at]
        written += gap + pieces[at]
      }
    }
    for (const known of others) if (known.pattern.test(lower)) found.add(known)
    return [...found].sort((one, other) => one.order - other.order).map(({ tag }) => tag)
  }
}
