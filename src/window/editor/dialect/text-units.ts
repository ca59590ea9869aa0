import type { SyntaxNode, Tree } from '@lezer/common'
import type { Text } from '@codemirror/state'
import type { TextRange } from './syntax-nodes.ts'

/**
 * A unit is a block of the document, or an item of an outer list. Text from the start of one unit to the start of
 * another can be read without the rest of the document.
 */
interface TextUnit {
  /** The start of the line on which it begins. */
  from: number
  /** The start of the unit's own text, after the indentation. */
  start: number
  kind: string
}

const isList = (node: SyntaxNode) => node.name === 'BulletList' || node.name === 'OrderedList'

const unitOf = (node: SyntaxNode | null, doc: Text): TextUnit | null =>
  node && { from: doc.lineAt(node.from).from, start: node.from, kind: node.name }

/** The last unit that starts at or before a position. */
export function unitAt(tree: Tree, doc: Text, position: number): TextUnit | null {
  const block = tree.topNode.childBefore(position + 1)
  return unitOf(block && isList(block) ? (block.childBefore(position + 1) ?? block) : block, doc)
}

/** The first unit that starts after a position. */
export function unitAfter(tree: Tree, doc: Text, position: number): TextUnit | null {
  let node = tree.topNode.childAfter(position)
  if (node && isList(node)) {
    let item = node.childAfter(position)
    while (item && item.from <= position) item = item.nextSibling
    if (item) return unitOf(item, doc)
    node = node.nextSibling
  }
  while (node && node.from <= position) node = node.nextSibling
  return unitOf(node && isList(node) ? (node.firstChild ?? node) : node, doc)
}

/** A range widened to whole units and the blank lines after them. */
export const unitsAround = (tree: Tree, doc: Text, from: number, to: number): TextRange => ({
  from: unitAt(tree, doc, from)?.from ?? 0,
  to: unitAfter(tree, doc, to)?.from ?? tree.length,
})
