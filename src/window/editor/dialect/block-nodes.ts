import { Tree } from '@lezer/common'

/** A block of the document that something is looked up by; positions count from the start of the document. */
export interface BlockNode {
  name: string
  from: number
  to: number
  inList: boolean
  /** The node with its own positions; the same object as long as the block's text stays the same. */
  tree: Tree
}

const wanted = new Set([
  'FencedCode',
  'CodeBlock',
  'SetextHeading1',
  'SetextHeading2',
  'Table',
  'HTMLBlock',
  'LinkReference',
  'Blockquote',
])
const holdsBlocks = new Set(['Document', 'Blockquote', 'BulletList', 'OrderedList', 'ListItem'])

const nodes = new WeakMap<Tree, readonly BlockNode[]>()

function collect(parent: Tree): readonly BlockNode[] {
  const known = nodes.get(parent)
  if (known) return known
  const found: BlockNode[] = []
  parent.children.forEach((child, index) => {
    if (!(child instanceof Tree)) return
    const { name, isAnonymous } = child.type
    const from = parent.positions[index]!
    const inList = name === 'ListItem'
    if (wanted.has(name)) found.push({ name, from, to: from + child.length, inList: false, tree: child })
    if (!isAnonymous && !holdsBlocks.has(name)) return
    for (const node of collect(child)) {
      found.push({ ...node, from: from + node.from, to: from + node.to, inList: inList || node.inList })
    }
  })
  nodes.set(parent, found)
  return found
}

/**
 * Code, setext headings, tables, HTML, link definitions and quotes in document order, a quote before what it holds.
 * Parts of the tree that an edit left alone are not walked again.
 */
export const findBlockNodes = (tree: Tree): readonly BlockNode[] => collect(tree)
