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
