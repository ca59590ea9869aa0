import type { SyntaxNode, Tree } from '@lezer/common'
import { markdownDialectParser } from './parser.ts'

/** A node of the parsed text; positions count from the start of that text. */
export interface PlainSyntaxNode {
  readonly name: string
  readonly from: number
  readonly to: number
  readonly children: readonly PlainSyntaxNode[]
}

export interface TextRange {
  from: number
  to: number
}

/** Creates its children only when they are needed, since most callers read only blocks. */
class LazyNode implements PlainSyntaxNode {
  readonly name: string
  readonly from: number
  readonly to: number
  #source: SyntaxNode | null
  #children: PlainSyntaxNode[] | undefined

  constructor(source: SyntaxNode) {
    this.name = source.name
    this.from = source.from
    this.to = source.to
    this.#source = source
  }

  get children(): PlainSyntaxNode[] {
    if (!this.#children) {
      this.#children = childrenOf(this.#source!)
      this.#source = null
    }
    return this.#children
  }
}

function childrenOf(node: SyntaxNode): PlainSyntaxNode[] {
  const children: PlainSyntaxNode[] = []
  for (let child = node.firstChild; child; child = child.nextSibling) children.push(new LazyNode(child))
  return children
}

export const toSyntaxNodeTree = (text: string, tree: Tree = markdownDialectParser.parse(text)): PlainSyntaxNode[] =>
  childrenOf(tree.topNode)

function moved(node: SyntaxNode, by: number): PlainSyntaxNode {
  const children: PlainSyntaxNode[] = []
  for (let child = node.firstChild; child; child = child.nextSibling) children.push(moved(child, by))
  return { name: node.name, from: node.from + by, to: node.to + by, children }
}

/** The two characters in front keep "# this" or "- that" from becoming a heading or a list. */
const paragraphStart = 'x '

/** The inline nodes of a text that stands inside something, such as a table cell. */
export function parseInlineFragment(text: string): PlainSyntaxNode[] {
  const block = markdownDialectParser.parse(paragraphStart + text).topNode.firstChild
  return block ? [...moved(block, -paragraphStart.length).children] : []
}

/** What stands between a node's opening and closing marks. */
export const nodeContentRange = (node: PlainSyntaxNode): TextRange => ({
  from: node.children[0]!.to,
  to: node.children.at(-1)!.from,
})

/** What stands between the first two marks of a link or image. */
export function linkLabelRange(node: PlainSyntaxNode): TextRange | null {
  const [open, close] = node.children.filter((child) => child.name === 'LinkMark')
  return open && close ? { from: open.to, to: close.from } : null
}

export const childNamed = (node: PlainSyntaxNode, name: string) => node.children.find((child) => child.name === name)
