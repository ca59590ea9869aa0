/** Code in backticks may also stand in one line with them, and then opens nothing. */
const FENCE = /^\s*(?:(`{3,})[^`]*$|(~{3,}))/

/** The fence of the code that is open after a line, if any. */
function openAfter(line: string, open: string): string {
  const [, backticks, tildes] = FENCE.exec(line) ?? []
  const run = backticks ?? tildes ?? ''
  if (!open) return run
  return run.startsWith(open) ? '' : open
}

/** Walks a note line by line: true for lines of fenced code, the fences included. */
export function fenceWalker(): (line: string) => boolean {
  let open = ''
  return (line) => {
    const wasOpen = open !== ''
    open = openAfter(line, open)
    return wasOpen || open !== ''
  }
}

/** Ends code that would otherwise go on in whatever follows the text. */
export function withCodeEnded(text: string): string {
  const open = text.split('\n').reduce((before, line) => openAfter(line, before), '')
  return open ? `${text}\n${open}` : text
}

/** Backticks that can enclose the text: one more than it has in a row. */
export function backticksAround(text: string, least = 1): string {
  const longest = (text.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length), 0)
  return '`'.repeat(Math.max(least, longest + 1))
}
