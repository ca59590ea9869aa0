/** In bytes, as disks have it. */
const LONGEST_NAME = 255

/** Shortens a file name so that the disk accepts it together with this ending. */
export function fittingStem(stem: string, end: string): string {
  const room = LONGEST_NAME - new TextEncoder().encode(end).length
  const { read } = new TextEncoder().encodeInto(stem, new Uint8Array(Math.max(1, room)))
  return stem.slice(0, read)
}
