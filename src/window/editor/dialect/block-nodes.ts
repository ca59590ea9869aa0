import { Tree } from '@lezer/common'

/** A block of the document; positions count from the start of the document. */
export interface BlockNode {
  name: string
  from: number
  to: number
  inList: boolean
  /** The node with its own positions; the same object as long as the block's text stays the same. */
  tree: Tree
}

const holdsBlocks = new Set(['Document', 'Blockquote', 'BulletList', 'OrderedList', 'ListItem'])
const isClosed = ({ type }: Tree) => !type.isAnonymous && !holdsBlocks.has(type.name)

const nodesByName = new Map<string, WeakMap<Tree, readonly BlockNode[]>>()
const none: readonly BlockNode[] = []

function collect(parent: Tree, wanted: string, known: WeakMap<Tree, readonly BlockNode[]>): readonly BlockNode[] {
  if (isClosed(parent)) return none
  const cached = known.get(parent)
  if (cached) return cached
  const found: BlockNode[] = []
  const { children, positions } = parent
  for (let index = 0; index < children.length; index++) {
    const child = children[index]!
    if (!(child instanceof Tree)) continue
    const from = positions[index]!
    const { name } = child.type
    const inList = name === 'ListItem'
    if (name === wanted) found.push({ name, from, to: from + child.length, inList: false, tree: child })
    for (const node of collect(child, wanted, known)) {
      const { tree } = node
      found.push({ name: wanted, from: from + node.from, to: from + node.to, inList: inList || node.inList, tree })
    }
  }
  known.set(parent, found.length ? found : none)
  return found
}

/**
 * Returns all blocks of one kind in document order, with a quote before those inside it. Parts of the tree that an edit
 * has not changed are not read again.
 */
export function findBlockNodes(tree: Tree, name: string): readonly BlockNode[] {
  let known = nodesByName.get(name)
  if (!known) nodesByName.set(name, (known = new WeakMap()))
  return collect(tree, name, known)
}

/** Blocks of every kind that touch a range, containers before what they hold. */
export function blockNodesIn(tree: Tree, from: number, to: number): BlockNode[] {
  const found: BlockNode[] = []
  const visit = (parent: Tree, start: number, inList: boolean) => {
    const { children, positions } = parent
    for (let index = 0; index < children.length; index++) {
      const child = children[index]!
      const at = start + positions[index]!
      if (at > to) break
      if (at + child.length < from || !(child instanceof Tree)) continue
      const { name, isAnonymous } = child.type
      if (!isAnonymous) found.push({ name, from: at, to: at + child.length, inList, tree: child })
      if (!isClosed(child)) visit(child, at, inList || name === 'ListItem')
    }
  }
  visit(tree, 0, false)
  return found
}
