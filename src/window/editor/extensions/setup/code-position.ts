import type { EditorState } from '@codemirror/state'
import { parsedDocument } from '#editor/dialect/index.ts'

const fenced = ['FencedCode']
const blocks = [...fenced, 'CodeBlock']
const all = [...blocks, 'InlineCode']

/** Whether one of these nodes holds the text before (-1) or after (1) a position. */
export function isWithin(names: readonly string[], { doc }: EditorState, position: number, side: -1 | 1): boolean {
  for (let node = parsedDocument(doc, position).resolve(position, side); ; node = node.parent) {
    if (names.includes(node.name)) return true
    if (!node.parent) return false
  }
}

/** Whether what stands before a position is code, also inside a line. */
export const isPositionInCode = ({ state }: { state: EditorState }, position: number) =>
  isWithin(all, state, position, -1)

export const isCursorInCode = (view: { state: EditorState }) => isPositionInCode(view, view.state.selection.main.head)

/** Whether a position lies in lines of code. */
export const isInCodeBlock = ({ state }: { state: EditorState }, position: number, includeIndented = true) =>
  isWithin(includeIndented ? blocks : fenced, state, position, 1)
