/** In bytes, as disks have it. */
const LONGEST_NAME = 255

/** Where the second version goes when both are kept. A long name loses its end, so that the disk takes it. */
export function keptCopyPath(path: string, copyId: string): string {
  const slash = path.lastIndexOf('/')
  const name = path.slice(slash + 1)
  const dot = name.lastIndexOf('.')
  const end = ` (kept copy ${copyId.replaceAll('-', '')})${dot > 0 ? name.slice(dot) : ''}`
  const letters = Array.from(dot > 0 ? name.slice(0, dot) : name)
  while (letters.length > 1 && new TextEncoder().encode(letters.join('') + end).length > LONGEST_NAME) letters.pop()
  return path.slice(0, slash + 1) + letters.join('') + end
}
