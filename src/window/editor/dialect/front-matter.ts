import type { Text } from '@codemirror/state'
import { isFrontMatterEnd, isFrontMatterStart } from '#shared/markdown/index.ts'

/** A "---" that nothing closes is a rule. Looking further for its end would cost every key press. */
const mostLines = 1000

/** The end of the front matter with its last line break, 0 without one. */
export function frontMatterEnd(doc: Text): number {
  if (!isFrontMatterStart(doc.line(1).text.replace(/^\uFEFF/, ''))) return 0
  for (let number = 2; number <= Math.min(doc.lines, mostLines); number++) {
    const { text, to } = doc.line(number)
    if (isFrontMatterEnd(text)) return Math.min(to + 1, doc.length)
  }
  return 0
}
