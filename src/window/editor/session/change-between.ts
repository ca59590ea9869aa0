/** The one change that turns a text into another, so that the cursor and the view stay where they are. */
export function changeBetween(old: string, next: string) {
  const shorter = Math.min(old.length, next.length)
  let start = 0
  while (start < shorter && old[start] === next[start]) start++
  let same = 0
  while (same < shorter - start && old[old.length - 1 - same] === next[next.length - 1 - same]) same++
  return { from: start, to: old.length - same, insert: next.slice(start, next.length - same) }
}
