import type { Text } from '@codemirror/state'
import { parsedDocument, type TextRange } from '#editor/dialect/index.ts'
import { analyzeInlineSpans } from '../inline/inline-analysis.ts'

interface Wikilink extends TextRange {
  target: string
  alias: string
}

const opaque = new Set(['FencedCode', 'CodeBlock', 'InlineCode', 'HTMLBlock'])

/** The note links that touch a range. */
function wikilinksIn(doc: Text, from: number, to: number): Wikilink[] {
  const found: Wikilink[] = []
  const part = analyzeInlineSpans(doc, parsedDocument(doc, to)).maskedPart(from, to)
  const read = (node: { from: number; to: number } | null) =>
    node ? doc.sliceString(part.from + node.from, part.from + node.to).trim() : ''
  part.tree.iterate({
    from: from - part.from,
    to: to - part.from,
    enter({ name, node }) {
      if (name === 'WikiLink') {
        found.push({
          from: part.from + node.from,
          to: part.from + node.to,
          target: read(node.getChild('WikiLinkTarget')),
          alias: read(node.getChild('WikiLinkAlias')),
        })
      }
      return !opaque.has(name)
    },
  })
  return found
}

/** The link to a note at a position; embeds are none. */
export const wikilinkAt = (doc: Text, position: number): Wikilink | undefined =>
  wikilinksIn(doc, position, position).find(({ from }) => doc.sliceString(from - 1, from) !== '!')

export const wikilinkTargetAt = (doc: Text, position: number): string | null =>
  wikilinksIn(doc, position, position)[0]?.target || null
