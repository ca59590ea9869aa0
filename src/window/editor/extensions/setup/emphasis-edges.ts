interface Part {
  from: number
  to: number
}

// Markdown's own signs belong to what they mark.
const leading = /^[^\P{P}!#*<>[\\\]_`~=]+/u
const trailing = /[^\P{P}#*<>[\\\]_`~=]+$/u

/** The text without the punctuation at its ends. */
export function withinPunctuation(text: string): Part {
  const from = leading.exec(text)?.[0].length ?? 0
  const to = text.length - (trailing.exec(text)?.[0].length ?? 0)
  return from < to ? { from, to } : { from: 0, to: text.length }
}

/**
 * The part of a text that marks can stand around. Beside a letter they hold only next to a letter, as around "「注意」" in
 * languages without blanks: there the punctuation stays outside.
 */
export function emphasisWithin(text: string, before: string, after: string): Part {
  const inner = withinPunctuation(text)
  const isHeld =
    (!inner.from || !/[\p{L}\p{M}\p{N}]$/u.test(before)) &&
    (inner.to === text.length || !/^[\p{L}\p{M}\p{N}]/u.test(after))
  // The last bracket may be a link's.
  return isHeld || text.includes('](') ? { from: 0, to: text.length } : inner
}
