import type { SyntaxNode } from '@lezer/common'
import type { Text } from '@codemirror/state'
import { frontMatterEnd, parsedDocument, parseMarkdownDocument, type TextRange } from '#editor/dialect/index.ts'

export type FoldKind = 'heading' | 'indent'

export interface FoldRange extends TextRange {
  kind: FoldKind
}

interface FoldStart {
  kind: FoldKind
  node: SyntaxNode
}

const headingLevel = (node: SyntaxNode) => Number(/^(?:ATX|Setext)Heading(\d)$/.exec(node.name)?.[1] ?? 0)

interface DocumentFolds {
  metadataEnd: number
  parsedTo: number
  starts: Map<number, FoldStart | null>
}

const folds = new WeakMap<Text, DocumentFolds>()

/** Whether anything stands below the node that folding it would hide. */
function hasContent(node: SyntaxNode, lineEnd: number): boolean {
  const level = headingLevel(node)
  if (!level) return node.to > lineEnd
  const next = node.nextSibling
  const nextLevel = next ? headingLevel(next) : 0
  return next !== null && (nextLevel === 0 || nextLevel > level)
}

/** What begins to fold on a line. The gutter asks for every visible line, so the end of it is left for later. */
function foldStartAt(doc: Text, position: number): FoldStart | null {
  const line = doc.lineAt(position)
  const tree = parsedDocument(doc, line.to)
  let known = folds.get(doc)
  if (known?.parsedTo !== tree.length) {
    known = { metadataEnd: frontMatterEnd(doc), parsedTo: tree.length, starts: new Map() }
    folds.set(doc, known)
  }
  const cached = known.starts.get(line.from)
  if (cached !== undefined) return cached
  let found: FoldStart | null = null
  for (let node: SyntaxNode | null = tree.resolve(line.to, -1); node && node.from >= line.from; node = node.parent) {
    const kind = headingLevel(node) ? 'heading' : node.name === 'ListItem' ? 'indent' : null
    if (!kind || node.from < known.metadataEnd || !hasContent(node, line.to)) continue
    found = { kind, node }
    break
  }
  known.starts.set(line.from, found)
  return found
}

/** "heading" for a section, "indent" for a list item, null for a line that neither begins. */
export const foldKindAt = (doc: Text, position: number): FoldKind | null => foldStartAt(doc, position)?.kind ?? null

/** What folding hides behind a line: the section below a heading, or what belongs to a list item. */
export function foldRangeAt(doc: Text, position: number): FoldRange | null {
  parseMarkdownDocument(doc)
  const start = foldStartAt(doc, position)
  if (!start) return null
  const { kind, node } = start
  const level = headingLevel(node)
  let { to } = node
  for (let next = level ? node.nextSibling : null; next; next = next.nextSibling) {
    const nextLevel = headingLevel(next)
    if (nextLevel && nextLevel <= level) break
    to = next.to
  }
  return { from: doc.lineAt(position).to, to, kind }
}
