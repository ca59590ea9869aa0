import type { Text } from '@codemirror/state'

const closing = /^(?:---|\.\.\.)[ \t]*$/

/** The end of the front matter with its last line break, 0 without one. */
export function frontMatterEnd(doc: Text): number {
  if (!/^\uFEFF?---[ \t]*$/.test(doc.line(1).text)) return 0
  let end = doc.line(1).to + 1
  for (const line of doc.iterLines(2)) {
    end += line.length + 1
    if (closing.test(line)) return Math.min(end, doc.length)
  }
  return 0
}
