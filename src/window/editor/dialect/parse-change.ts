import { NodeProp, NodeType, Tree, type ChangedRange } from '@lezer/common'
import type { Line, Text } from '@codemirror/state'
import { markdownDialectParser } from './parser.ts'

/** A longer part is better parsed with what is known of the blocks inside it. */
const longPart = 20_000
/** The longest list marker fits in. */
const lineStart = 16
/** A group with more children is divided again. */
const manyChildren = 32

interface PlacedTree {
  tree: Tree
  from: number
}

/** Blocks that replace those between two positions of the old document; what follows moves on. */
interface Exchange {
  from: number
  to: number
  blocks: PlacedTree[]
  moved: number
}

type Props = Tree['propValues']

/** The parser balances a tree by nameless groups, which it knows again by the context of their blocks. */
function balanced(tree: Tree): Tree {
  if (tree.children.length <= manyChildren) return tree
  const props: Props = [[NodeProp.contextHash, (tree.children[0] as Tree).prop(NodeProp.contextHash)]]
  return tree.balance({
    makeTree: (children, positions, length) => new Tree(NodeType.none, children, positions, length, props),
  })
}

function groupOf(placed: readonly PlacedTree[], props: Props): PlacedTree {
  const { from } = placed[0]!
  const last = placed.at(-1)!
  const children = placed.map(({ tree }) => tree)
  const positions = placed.map((one) => one.from - from)
  const length = last.from + last.tree.length - from
  return { tree: balanced(new Tree(NodeType.none, children, positions, length, props)), from }
}

/** Groups that the exchange does not touch stay the same objects, so that whatever was found in them still counts. */
function exchangeIn(group: Tree, start: number, exchange: Exchange): PlacedTree[] {
  const placed: PlacedTree[] = []
  const insert = () => void placed.push(...exchange.blocks.splice(0))
  group.children.forEach((child, index) => {
    const tree = child as Tree
    const from = start + group.positions[index]!
    const to = from + tree.length
    if (to <= exchange.from) placed.push({ tree, from })
    else if (from >= exchange.to) {
      if (exchange.blocks.length) insert()
      placed.push({ tree, from: from + exchange.moved })
    } else if (tree.type.isAnonymous && (from < exchange.from || to > exchange.to)) {
      const rest = exchangeIn(tree, from, exchange)
      if (rest.length) placed.push(groupOf(rest, tree.propValues))
    } else insert()
  })
  return placed
}

/** How much of a block's first line decides whether the block before goes on: all of it where it may be a rule. */
const startOf = (line: Line, from: number) =>
  /^[-*_]/.test(line.text.slice(from - line.from)) ? line.to : Math.min(line.to, from + lineStart)

const isBlank = (doc: Text, line: number) => line < 1 || !doc.line(line).text.trim()

/**
 * The tree after an edit, for which only the blocks around it are parsed. Null when the edit reaches too far.
 * A block begins where it did as long as all text up to the beginning of its first line is the same, or when a parse
 * of what stands before begins a block there; a blank line before it keeps it apart from paragraphs and heads of tables.
 */
export function parseChange(before: Tree, oldDoc: Text, doc: Text, change: ChangedRange): Tree | null {
  const { fromA, toA, toB } = change
  const moved = toB - toA
  let first = before.topNode.childBefore(fromA)
  for (; first; first = first.prevSibling) {
    const line = oldDoc.lineAt(first.from)
    if (startOf(line, first.from) < fromA && isBlank(oldDoc, line.number - 1)) break
    if (fromA - first.from > longPart) return null
  }
  const from = first ? oldDoc.lineAt(first.from).from : 0

  // Each parse that ends too early is followed by one of at least twice the text.
  let least = 0
  for (let next = before.topNode.childAfter(toA); ; next = next!.nextSibling) {
    if (next && next.from <= toA) continue
    const line = next && doc.lineAt(next.from + moved)
    const to = line ? startOf(line, next!.from + moved) : doc.length
    if (to - from > longPart) return null
    if (line && (line.from <= toB || to - from < least || !isBlank(doc, line.number - 1))) continue
    least = 2 * (to - from)
    const parsed = markdownDialectParser.parse(doc.sliceString(from, to))
    const blocks: PlacedTree[] = []
    for (let node = parsed.topNode.firstChild; node; node = node.nextSibling) {
      blocks.push({ tree: node.tree!, from: from + node.from })
    }
    // A fence that was opened, for instance, goes on.
    if (next && blocks.pop()?.from !== next.from + moved) continue
    const exchange = { from: first?.from ?? 0, to: next?.from ?? Infinity, blocks, moved }
    const placed = [...exchangeIn(before, 0, exchange), ...exchange.blocks]
    const children = placed.map(({ tree }) => tree)
    const positions = placed.map((one) => one.from)
    return balanced(new Tree(before.type, children, positions, doc.length, before.propValues))
  }
}
