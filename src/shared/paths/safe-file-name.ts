/** File systems take 255 bytes; a counter and the longest suffix must still fit. */
const LONGEST_TITLE_BYTES = 220

/** A file name that every file system takes, with room for a suffix; empty for a text of only blanks. */
export function safeFileName(text: string): string {
  const name = text
    .replace(/[/\\?%*:|"<>]/g, '-')
    .slice(0, 100)
    // Half a character at the cut would be another name on the disk.
    .replace(/[\uD800-\uDBFF]$/, '')
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(LONGEST_TITLE_BYTES))
  return name.slice(0, read).trim()
}
