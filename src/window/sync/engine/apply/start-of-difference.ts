const NEWLINE = 10
/** How far the text before the difference may reach back to the beginning of its line. */
const MOST_BEFORE = 200

/**
 * Returns from where two texts have to be shown so that their first difference is visible, or 0 if it is near the
 * beginning.
 */
export function startOfDifference(one: Uint8Array, other: Uint8Array): number {
  let difference = 0
  while (difference < one.length && one[difference] === other[difference]) difference += 1
  const isEqual = difference === one.length && difference === other.length
  if (isEqual || difference <= MOST_BEFORE) return 0
  const line = one.lastIndexOf(NEWLINE, difference - 1) + 1
  if (difference - line <= MOST_BEFORE) return line
  // In a long line it begins between two letters, not within one.
  let start = difference - MOST_BEFORE
  while ((one[start]! & 0xc0) === 0x80) start -= 1
  return start
}
