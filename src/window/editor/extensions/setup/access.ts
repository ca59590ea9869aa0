import { EditorState, type Extension, type StateEffect } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { WRITE_EVENT } from '#core/focus/typed-ahead.ts'

export const asReadOnly = (isReadOnly: boolean): Extension => [
  EditorState.readOnly.of(isReadOnly),
  EditorView.editable.of(!isReadOnly),
]

/** Read-only for a moment. The editor keeps the focus, so that keys can be held until it is writable again. */
export const asHeld: Extension = [asReadOnly(true), EditorView.contentAttributes.of({ tabindex: '0' })]

/** Makes an editor read-only or writable. The browser removes the focus from an element that changes so. */
export function changeAccess(view: EditorView, change: StateEffect<unknown>): void {
  const hadFocus = document.activeElement === view.contentDOM
  view.dispatch({ effects: change })
  if (hadFocus) view.focus()
}

/** A table's cell, for example. Read-only, it would be drawn anew, and the user would type into nothing. */
export function hasFocusedPart({ contentDOM }: EditorView): boolean {
  const { activeElement } = document
  return activeElement !== contentDOM && contentDOM.contains(activeElement)
}

/** Has the editor take the words that were held for it, also once the user is elsewhere. */
export const takeHeldWords = (view: EditorView): void =>
  view.contentDOM.addEventListener(WRITE_EVENT, (event) => {
    const { state } = view
    const { detail: words } = event as CustomEvent<string>
    if (!state.readOnly) view.dispatch(state.replaceSelection(words), { userEvent: 'input.type' })
  })
