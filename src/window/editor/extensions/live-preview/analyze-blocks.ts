import type { Tree } from '@lezer/common'
import type { Text } from '@codemirror/state'
import { findBlockNodes, getDocText, parseMarkdownDocument, type BlockNode } from '#editor/dialect/index.ts'
import { parseCalloutHeader, parseQuotePrefix, type CalloutHeader } from '../callouts/callout-header.ts'
import { parseCodeFenceInfo, type CodeFenceInfo } from '../code-blocks/fence-info.ts'

export interface SetextHeading {
  level: 1 | 2
  underlineLine: number
  from: number
  to: number
}

export interface CalloutRange extends CalloutHeader {
  from: number
  /** The end of the header line. */
  headerTo: number
  to: number
}

export interface BlockAnalysis {
  codeBlocks: readonly CodeBlockInfo[]
  callouts: readonly CalloutRange[]
  isIndentedCodeLine(lineStart: number): boolean
  setextHeadingAt(lineStart: number): SetextHeading | null
}

const lineStartOf = (text: string, position: number) => (position ? text.lastIndexOf('\n', position - 1) + 1 : 0)
const lineEndOf = (text: string, position: number) => {
  const end = text.indexOf('\n', position)
  return end < 0 ? text.length : end
}

/** What a fenced block's own nodes say, counted from its start. Stays with the node through edits elsewhere. */
interface FenceShape {
  /** Where the closing fence stands, null without one. */
  closingMark: number | null
  info: CodeFenceInfo
}

const fences = new WeakMap<Tree, FenceShape | null>()

function fenceShape({ tree, from }: BlockNode, text: string): FenceShape | null {
  const known = fences.get(tree)
  if (known !== undefined) return known
  const first = tree.topNode.firstChild
  const last = tree.topNode.lastChild
  let shape: FenceShape | null = null
  if (first?.name === 'CodeMark') {
    const info = first.nextSibling?.name === 'CodeInfo' ? first.nextSibling : null
    shape = {
      closingMark: last?.name === 'CodeMark' && last.from > first.from ? last.from : null,
      info: parseCodeFenceInfo(info ? text.slice(from + info.from, from + info.to) : ''),
    }
  }
  fences.set(tree, shape)
  return shape
}

/** A fenced code block. Its lines and code are looked up when they are asked for. */
export class CodeBlockInfo {
  readonly from: number
  readonly to: number
  readonly info: CodeFenceInfo
  readonly closed: boolean
  readonly #node: BlockNode
  readonly #text: string
  readonly #closingMark: number
  #code: string | undefined

  constructor(node: BlockNode, shape: FenceShape, text: string) {
    this.from = node.from
    this.to = node.to
    this.info = shape.info
    this.closed = shape.closingMark !== null
    this.#node = node
    this.#text = text
    this.#closingMark = node.from + (shape.closingMark ?? 0)
  }

  get language() {
    return this.info.language
  }
  get openFrom() {
    return lineStartOf(this.#text, this.from)
  }
  get openTo() {
    return lineEndOf(this.#text, this.from)
  }
  /** The closing fence's line; the block's end when the fence is not closed. */
  get closeFrom() {
    return this.closed ? lineStartOf(this.#text, this.#closingMark) : this.to
  }
  get closeTo() {
    return this.closed ? lineEndOf(this.#text, this.#closingMark) : this.to
  }

  get code(): string {
    if (this.#code !== undefined) return this.#code
    let code = ''
    for (const part of this.#node.tree.topNode.getChildren('CodeText')) {
      code += this.#text.slice(this.from + part.from, this.from + part.to)
    }
    if (!this.#node.inList) {
      const line = this.#text.slice(this.openFrom, this.from)
      const indent = line.length - parseQuotePrefix(line).contentFrom
      if (indent > 0) code = code.replace(new RegExp(`^ {1,${indent}}`, 'gm'), '')
    }
    return (this.#code = code)
  }
}

const callouts = new WeakMap<Tree, readonly CalloutRange[]>()

/** The callouts of one outermost quote, counted from the start of its first line. */
function calloutsIn(quote: BlockNode, text: string, lineStart: number): readonly CalloutRange[] {
  const known = callouts.get(quote.tree)
  if (known) return known
  const found: CalloutRange[] = []
  callouts.set(quote.tree, found)
  const lines = text.slice(lineStart, quote.to)
  if (!lines.includes('[!')) return found

  const code = findBlockNodes(quote.tree).filter(({ name }) => name === 'FencedCode' || name === 'CodeBlock')
  const shift = quote.from - lineStart
  const open: CalloutRange[] = []
  for (let at = 0; at <= lines.length; ) {
    const end = lineEndOf(lines, at)
    const line = lines.slice(at, end)
    const isCode = code.some((block) => block.from + shift < end && block.to + shift > at)
    const header = isCode ? null : parseCalloutHeader(line)
    const depth = header?.depth ?? parseQuotePrefix(line).depth
    while (open.length && (header ? open.at(-1)!.depth >= depth : open.at(-1)!.depth > depth)) open.pop()
    if (header) {
      const callout = { ...header, from: at, headerTo: end, to: end }
      found.push(callout)
      open.push(callout)
    }
    for (const callout of open) callout.to = end
    at = end + 1
  }
  return found
}

const analyses = new WeakMap<Tree, BlockAnalysis>()

/**
 * Code blocks, setext headings and callouts. Layers that are drawn while a note opens pass what has been parsed so
 * far (`parsedDocument`).
 */
export function analyzeBlocks(doc: Text, tree: Tree = parseMarkdownDocument(doc)): BlockAnalysis {
  const known = analyses.get(tree)
  if (known) return known
  const text = getDocText(doc)
  const codeBlocks: CodeBlockInfo[] = []
  const indented: BlockNode[] = []
  const headings: BlockNode[] = []
  const ranges: CalloutRange[] = []
  let quoteEnd = -1
  for (const node of findBlockNodes(tree)) {
    if (node.name === 'FencedCode') {
      const shape = fenceShape(node, text)
      if (shape) codeBlocks.push(new CodeBlockInfo(node, shape, text))
    } else if (node.name === 'CodeBlock') indented.push(node)
    else if (node.name.startsWith('Setext')) headings.push(node)
    else if (node.name === 'Blockquote' && node.from >= quoteEnd) {
      quoteEnd = node.to
      const start = lineStartOf(text, node.from)
      for (const callout of calloutsIn(node, text, start)) {
        const { from, headerTo, to } = callout
        ranges.push({ ...callout, from: start + from, headerTo: start + headerTo, to: start + to })
      }
    }
  }

  /** The block that has a part on the line. */
  const onLine = (blocks: readonly BlockNode[], lineStart: number) => {
    let low = 0
    let high = blocks.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (blocks[middle]!.to < lineStart) low = middle + 1
      else high = middle
    }
    const block = blocks[low]
    return block && lineStartOf(text, block.from) <= lineStart ? block : null
  }

  const analysis: BlockAnalysis = {
    codeBlocks,
    callouts: ranges,
    isIndentedCodeLine: (lineStart) => onLine(indented, lineStart) !== null,
    setextHeadingAt(lineStart) {
      const node = onLine(headings, lineStart)
      const underline = node?.tree.topNode.getChild('HeaderMark')
      if (!node || !underline) return null
      const underlineLine = doc.lineAt(node.from + underline.from).number
      return { level: node.name.endsWith('1') ? 1 : 2, underlineLine, from: node.from, to: node.to }
    },
  }
  analyses.set(tree, analysis)
  return analysis
}

/** The last block that opens at or before a position. */
function lastOpenedAt(blocks: readonly CodeBlockInfo[], position: number): number {
  let low = 0
  let high = blocks.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (blocks[middle]!.openFrom <= position) low = middle + 1
    else high = middle
  }
  return low - 1
}

export function codeBlockAt(blocks: readonly CodeBlockInfo[], position: number): CodeBlockInfo | null {
  const block = blocks[lastOpenedAt(blocks, position)]
  return block && position <= block.closeTo ? block : null
}

/** The code block that someone works in, by one range of the selection. */
export function findCodeBlockForRange(
  blocks: readonly CodeBlockInfo[],
  range: { from: number; to: number; empty: boolean },
): CodeBlockInfo | null {
  const index = lastOpenedAt(blocks, range.from)
  const block = blocks[index]
  if (block && range.from <= block.closeTo) return block
  const next = blocks[index + 1]
  return !range.empty && next && range.to > next.openFrom && range.from < next.closeTo ? next : null
}
