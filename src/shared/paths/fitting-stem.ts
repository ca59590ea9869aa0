/** In bytes, as disks have it. */
const LONGEST_NAME = 255

/** As much of a file name as the disk takes together with this end. */
export function fittingStem(stem: string, end: string): string {
  const room = LONGEST_NAME - new TextEncoder().encode(end).length
  const { read } = new TextEncoder().encodeInto(stem, new Uint8Array(Math.max(1, room)))
  return stem.slice(0, read)
}
