import type { EditorState } from '@codemirror/state'

/** A paragraph may be as long as a book, and this is read at every key. */
const LONGEST = 1000

/** What stands before a position in its line. */
export function textBefore(state: EditorState, position: number): string {
  return state.sliceDoc(Math.max(state.doc.lineAt(position).from, position - LONGEST), position)
}
