import type { Tree } from '@lezer/common'
import type { Text } from '@codemirror/state'
import { blockNodesIn, findBlockNodes, parseMarkdownDocument, type BlockNode } from '#editor/dialect/index.ts'

export interface FoundTable {
  /** The start of the header line. */
  from: number
  /** The end of the last line. */
  to: number
  startLine: number
  separatorLine: number
  endLine: number
  /** The text before the row in each line, such as quote marks or a list's indentation. */
  prefixes: readonly string[]
}

/** The lines of a table. Positions count from the start of the table's syntax node. */
interface TableShape {
  prefixes: readonly string[]
  to: number
}

const shapes = new WeakMap<Tree, TableShape | null>()

function shapeOf({ tree, from, to }: BlockNode, doc: Text): TableShape | null {
  const known = shapes.get(tree)
  if (known !== undefined) return known
  const prefixes: string[] = []
  let line = doc.lineAt(from)
  for (let row = tree.topNode.firstChild; row; row = row.nextSibling) {
    if (row.name === 'QuoteMark') continue
    const next = doc.lineAt(from + row.from)
    if (next.number !== line.number + (prefixes.length ? 1 : 0)) break
    line = next
    prefixes.push(line.text.slice(0, from + row.from - line.from))
  }
  const shape = prefixes.length > 1 && line.to >= to ? { prefixes, to: line.to - from } : null
  shapes.set(tree, shape)
  return shape
}

function tablesOf(doc: Text, nodes: readonly BlockNode[]): FoundTable[] {
  const found: FoundTable[] = []
  for (const node of nodes) {
    const shape = shapeOf(node, doc)
    if (!shape) continue
    const { from, number } = doc.lineAt(node.from)
    const { prefixes, to } = shape
    const endLine = number + prefixes.length - 1
    found.push({ from, to: node.from + to, startLine: number, separatorLine: number + 1, endLine, prefixes })
  }
  return found
}

const tables = new WeakMap<Tree, readonly FoundTable[]>()

/** Returns a document's tables. While a note opens, callers pass the tree of `parsedDocument`, which may be shorter. */
export function findMarkdownTables(doc: Text, tree: Tree = parseMarkdownDocument(doc)): readonly FoundTable[] {
  let found = tables.get(tree)
  if (!found) tables.set(tree, (found = tablesOf(doc, findBlockNodes(tree, 'Table'))))
  return found
}

/** Returns only the tables that touch a range. */
export const findTablesIn = (doc: Text, tree: Tree, from: number, to: number): FoundTable[] =>
  tablesOf(
    doc,
    blockNodesIn(tree, from, to).filter(({ name }) => name === 'Table'),
  )

/** Returns the table at a position, or null. */
export function findTableAt(doc: Text, position: number): FoundTable | null {
  if (position < 0 || position > doc.length) return null
  const line = doc.lineAt(position).number
  return findMarkdownTables(doc).find(({ startLine, endLine }) => startLine <= line && line <= endLine) ?? null
}
