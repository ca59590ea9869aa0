import { EditorState, type Extension, type StateEffect } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

export const asReadOnly = (isReadOnly: boolean): Extension => [
  EditorState.readOnly.of(isReadOnly),
  EditorView.editable.of(!isReadOnly),
]

/** Makes an editor read-only or writable. The browser removes the focus from an element that changes so. */
export function changeAccess(view: EditorView, change: StateEffect<unknown>): void {
  const hadFocus = document.activeElement === view.contentDOM
  view.dispatch({ effects: change })
  if (hadFocus) view.focus()
}
