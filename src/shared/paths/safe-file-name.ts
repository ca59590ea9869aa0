import { withoutUnseenMarks } from '../language/without-unseen-marks.ts'

/** File systems take 255 bytes; a counter and the longest suffix must still fit. */
const LONGEST_TITLE_BYTES = 220

/** Replaces what file names can't contain, and removes what nobody would see in them. */
export const withFileNameCharacters = (text: string): string => withoutUnseenMarks(text.replace(/[/\\?%*:|"<>]/g, '-'))

/** A file name that every file system takes, with room for a suffix; empty for a text of only blanks. */
export function safeFileName(text: string): string {
  // Half a character, as at a cut, would be another name on the disk.
  const start = text.slice(0, 100).replace(/\p{Surrogate}/gu, '')
  const name = withFileNameCharacters(start)
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(LONGEST_TITLE_BYTES))
  return name.slice(0, read).trim()
}
