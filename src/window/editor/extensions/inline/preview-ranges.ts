import { getDocText, type PlainSyntaxNode, type TextRange } from '#editor/dialect/index.ts'
import type { InlineAnalysis } from './inline-analysis.ts'

const closedToBlockIds = new Set(['FencedCode', 'CodeBlock', 'InlineCode', 'HTMLBlock', 'LinkReference'])
const isTextBlock = (name: string) => name === 'Paragraph' || /^(?:ATX|Setext)Heading/.test(name)

/** "^id" at the end of a paragraph or heading. */
export function findBlockIds(analysis: InlineAnalysis): TextRange[] {
  const text = getDocText(analysis.doc)
  const found: TextRange[] = []
  if (!text.includes('^')) return found
  const visit = (nodes: readonly PlainSyntaxNode[]) => {
    for (const node of nodes) {
      if (closedToBlockIds.has(node.name)) continue
      if (!isTextBlock(node.name)) {
        visit(node.children)
        continue
      }
      const closing = node.children.find((child) => child.name === 'HeaderMark' && child.from > node.from)
      const content = text.slice(node.from, closing?.from ?? node.to).trimEnd()
      const id = /(?<=^|\s)\^[A-Za-z\d-]+$/.exec(content)
      if (!id) continue
      const from = node.from + id.index
      const to = from + id[0].length
      if (from >= analysis.findings.metadataEnd && !analysis.isInSpan(from, to)) found.push({ from, to })
    }
  }
  visit(analysis.nodes)
  return found
}

const keepsLineBreaks = new Set(['HardBreak', 'InlineCode', 'URL', 'LinkTitle', 'Autolink', 'Image'])

/** Line breaks inside paragraphs, with the blanks and quote marks around them. */
export function findSoftLineBreaks(analysis: InlineAnalysis): TextRange[] {
  const text = getDocText(analysis.doc)
  const found: TextRange[] = []
  const inParagraph = (paragraph: PlainSyntaxNode) => {
    const kept: TextRange[] = []
    const quoteMarks = new Map<number, number>()
    const collect = (nodes: readonly PlainSyntaxNode[]) => {
      for (const node of nodes) {
        if (keepsLineBreaks.has(node.name)) kept.push(node)
        else if (node.name === 'QuoteMark') quoteMarks.set(node.from, node.to)
        else collect(node.children)
      }
    }
    collect(paragraph.children)
    let lineBreak = text.indexOf('\n', paragraph.from)
    while (lineBreak >= 0 && lineBreak < paragraph.to) {
      let from = lineBreak
      while (from > paragraph.from && /[ \t\r]/.test(text[from - 1]!)) from--
      let to = lineBreak + 1
      while (to < paragraph.to) {
        const mark = quoteMarks.get(to)
        if (mark) to = mark
        else if (/[ \t]/.test(text[to]!)) to++
        else break
      }
      const isKept = kept.some((range) => range.from < to && range.to > from)
      if (!isKept && !analysis.isInSpan(from, to)) found.push({ from, to })
      lineBreak = text.indexOf('\n', Math.max(to, lineBreak + 1))
    }
  }
  const visit = (nodes: readonly PlainSyntaxNode[]) => {
    for (const node of nodes) {
      if (node.name === 'Paragraph') inParagraph(node)
      else if (!closedToBlockIds.has(node.name)) visit(node.children)
    }
  }
  visit(analysis.nodes)
  return found
}

/** The text of inline code that spans lines, as it is drawn on one. */
export function multilineCode(analysis: InlineAnalysis): (TextRange & { content: string })[] {
  const { tree } = analysis
  const text = getDocText(analysis.doc)
  const found: (TextRange & { content: string })[] = []
  tree.iterate({
    enter({ name, from, to, node }) {
      if (name !== 'InlineCode') return
      const source = text.slice(node.firstChild!.to, node.lastChild!.from)
      if (!source.includes('\n')) return
      const line = source.replace(/\r\n?|\n/g, ' ')
      const isPadded = line.startsWith(' ') && line.endsWith(' ') && line.trim() !== ''
      found.push({ from, to, content: isPadded ? line.slice(1, -1) : line })
    },
  })
  return found
}
