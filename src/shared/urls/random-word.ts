const SHORTEST = 16

/** Mixed letters and digits, as hardly any word or name has them. */
function isMixed(part: string): boolean {
  const changes = part.match(/\d(?=[a-z])|[a-z](?=\d)|[a-z](?=[A-Z])|[A-Z](?=\d)|\d(?=[A-Z])/g)?.length ?? 0
  return changes >= part.length / (/\d/.test(part) ? 7 : 4)
}

/**
 * Whether a text holds a long random word, such as the key of an invitation. UUIDs and keys with hyphens count,
 * titles of pages with a number or a short id do not.
 */
export function hasRandomWord(text: string): boolean {
  for (const [word] of text.matchAll(/[\w-]{16,}/g)) {
    if (!/\d/.test(word) || !/[a-z]/i.test(word)) continue
    let length = 0
    for (const part of word.split(/[-_]/)) {
      if (part.length > 2 && !/^\d+$/.test(part) && !isMixed(part)) length = 0
      else length += part.length
      if (length >= SHORTEST) return true
    }
  }
  return false
}
