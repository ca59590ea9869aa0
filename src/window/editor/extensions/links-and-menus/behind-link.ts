import type { Text } from '@codemirror/state'
import { parsedDocument } from '#editor/dialect/index.ts'
import { analyzeInlineSpans } from '../inline/inline-analysis.ts'

// The fence of a block of code must stay whole, too.
const LINKS = new Set(['WikiLink', 'Link', 'Image', 'Autolink', 'URL', 'CodeMark'])

/**
 * The end of the link or embed that a position stands in, otherwise the position. The end of a link's address is hidden,
 * so that something dropped right behind the link would land in it.
 */
export function behindLink(doc: Text, position: number): number {
  const part = analyzeInlineSpans(doc, parsedDocument(doc, position)).maskedPart(position, position)
  const at = position - part.from
  let end = at
  part.tree.iterate({
    from: at,
    to: at,
    enter({ name, from, to }) {
      if (LINKS.has(name) && from < at && at < to) end = Math.max(end, to)
    },
  })
  return part.from + end
}
