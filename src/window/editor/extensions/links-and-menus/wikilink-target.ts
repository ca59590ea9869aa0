import type { EditorView } from '@codemirror/view'
import { parsedDocument } from '#editor/dialect/index.ts'
import { analyzeInlineSpans } from '../inline/inline-analysis.ts'

interface Wikilink {
  target: string
  alias: string
}

const opaque = new Set(['FencedCode', 'CodeBlock', 'InlineCode', 'HTMLBlock'])

/** The note links that touch a range. */
function wikilinksIn({ state: { doc } }: EditorView, from: number, to: number): Wikilink[] {
  const found: Wikilink[] = []
  const part = analyzeInlineSpans(doc, parsedDocument(doc, to)).maskedPart(from, to)
  const read = (node: { from: number; to: number } | null) =>
    node ? doc.sliceString(part.from + node.from, part.from + node.to).trim() : ''
  part.tree.iterate({
    from: from - part.from,
    to: to - part.from,
    enter({ name, node }) {
      if (name === 'WikiLink') {
        found.push({ target: read(node.getChild('WikiLinkTarget')), alias: read(node.getChild('WikiLinkAlias')) })
      }
      return !opaque.has(name)
    },
  })
  return found
}

export const wikilinkTargetAt = (view: EditorView, position: number): string | null =>
  wikilinksIn(view, position, position)[0]?.target || null
