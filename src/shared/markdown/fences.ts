const FENCE = /^\s*(`{3,}|~{3,})/

/** Walks a note line by line: true for lines of fenced code, the fences included. */
export function fenceWalker(): (line: string) => boolean {
  let open = ''
  return (line) => {
    const run = FENCE.exec(line)?.[1]
    if (open) {
      if (run?.startsWith(open)) open = ''
      return true
    }
    open = run ?? ''
    return open !== ''
  }
}

/** Backticks that can enclose the text: one more than it has in a row. */
export function backticksAround(text: string, least = 1): string {
  const longest = (text.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length), 0)
  return '`'.repeat(Math.max(least, longest + 1))
}
