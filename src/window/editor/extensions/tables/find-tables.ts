import type { Tree } from '@lezer/common'
import type { Text } from '@codemirror/state'
import { findBlockNodes, getDocText, parseMarkdownDocument } from '#editor/dialect/index.ts'

export interface FoundTable {
  /** The start of the header line. */
  from: number
  /** The end of the last line. */
  to: number
  startLine: number
  separatorLine: number
  endLine: number
  /** For each line what stands before the row: quote marks, a list's indentation. */
  prefixes: readonly string[]
}

const tables = new WeakMap<Tree, readonly FoundTable[]>()

/** The tables of a document; what is drawn while a note opens passes `parsedDocument`, which need not be all of it. */
export function findMarkdownTables(doc: Text, tree: Tree = parseMarkdownDocument(doc)): readonly FoundTable[] {
  const known = tables.get(tree)
  if (known) return known
  const found: FoundTable[] = []
  const text = getDocText(doc)
  for (const node of findBlockNodes(tree)) {
    if (node.name !== 'Table') continue
    const first = doc.lineAt(node.from)
    const prefixes: string[] = []
    let end = first.from
    for (let row = node.tree.topNode.firstChild; row; row = row.nextSibling) {
      const start = node.from + row.from
      const lineStart = start ? text.lastIndexOf('\n', start - 1) + 1 : 0
      if (lineStart !== end) break
      prefixes.push(text.slice(lineStart, start))
      const lineEnd = text.indexOf('\n', start)
      end = lineEnd < 0 ? text.length + 1 : lineEnd + 1
    }
    // A line without a row of its own: no table that could be written back.
    if (prefixes.length < 2 || end <= node.to) continue
    const { number } = first
    const endLine = number + prefixes.length - 1
    found.push({ from: first.from, to: end - 1, startLine: number, separatorLine: number + 1, endLine, prefixes })
  }
  tables.set(tree, found)
  return found
}
