interface Part {
  from: number
  to: number
}

// Characters with a meaning in Markdown stay inside, since they belong to the text that they mark.
const leading = /^[^\P{P}!#*<>[\\\]_`~=]+/u
const trailing = /(?<![^\P{P}#*<>[\\\]_`~=])[^\P{P}#*<>[\\\]_`~=]+$/u

/** Returns the range of a text without the punctuation at its ends. */
export function withinPunctuation(text: string): Part {
  const from = leading.exec(text)?.[0].length ?? 0
  const to = text.length - (trailing.exec(text)?.[0].length ?? 0)
  return from < to ? { from, to } : { from: 0, to: text.length }
}

/**
 * Returns the part of a text that emphasis can enclose. Between letters, Markdown accepts emphasis only if it begins
 * and ends with a letter. In languages without spaces, as in "「注意」", the punctuation therefore stays outside.
 */
export function emphasisWithin(text: string, before: string, after: string): Part {
  const inner = withinPunctuation(text)
  const isHeld =
    (!inner.from || !/[\p{L}\p{M}\p{N}]$/u.test(before)) &&
    (inner.to === text.length || !/^[\p{L}\p{M}\p{N}]/u.test(after))
  // The last bracket may belong to a link.
  return isHeld || text.includes('](') ? { from: 0, to: text.length } : inner
}
