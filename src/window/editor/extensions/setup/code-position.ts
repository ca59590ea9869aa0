import type { EditorState } from '@codemirror/state'
import type { SyntaxNode } from '@lezer/common'
import { parsedDocument } from '#editor/dialect/index.ts'

const fenced = ['FencedCode']
const blocks = [...fenced, 'CodeBlock']
const all = [...blocks, 'InlineCode']

/** Returns the innermost of these nodes that holds the text before (-1) or after (1) a position. */
function nodeAround(names: readonly string[], { doc }: EditorState, position: number, side: -1 | 1): SyntaxNode | null {
  let node: SyntaxNode | null = parsedDocument(doc, position).resolve(position, side)
  while (node && !names.includes(node.name)) node = node.parent
  return node
}

/** Whether one of these nodes holds the text before (-1) or after (1) a position. */
export const isWithin = (names: readonly string[], state: EditorState, position: number, side: -1 | 1) =>
  nodeAround(names, state, position, side) !== null

/** Whether the text before (-1) or after (1) a position is code. Code within a line of prose counts, too. */
export const isPositionInCode = ({ state }: { state: EditorState }, position: number, side: -1 | 1 = -1) =>
  isWithin(all, state, position, side)

export const isCursorInCode = (view: { state: EditorState }) => isPositionInCode(view, view.state.selection.main.head)

/** Returns the block of code that a position lies in, or null. */
export function codeBlockAt(state: EditorState, position: number, includeIndented = true): SyntaxNode | null {
  const block = nodeAround(includeIndented ? blocks : fenced, state, position, 1)
  if (block) return block
  // A block without a closing fence goes on with the text that the user types at its end.
  const before = nodeAround(fenced, state, position, -1)
  return before?.getChildren('CodeMark').length === 1 ? before : null
}

/** Whether a position lies in lines of code. */
export const isInCodeBlock = ({ state }: { state: EditorState }, position: number, includeIndented = true) =>
  codeBlockAt(state, position, includeIndented) !== null

/** What comes at the end of a block of code needs a line of its own. In the last line, it would open the block again. */
export const lineBelowCode = (state: EditorState, at: number): string =>
  codeBlockAt(state, state.doc.lineAt(at).from)?.to === at ? '\n' : ''
