import { StateEffect, StateField, type Extension } from '@codemirror/state'
import { ViewPlugin } from '@codemirror/view'

const setEditorFocus = StateEffect.define<boolean>()

/** Whether the editor has the focus: state fields can't ask the view. */
export const editorFocusField = StateField.define<boolean>({
  create: () => false,
  update(focused, transaction) {
    for (const effect of transaction.effects) if (effect.is(setEditorFocus)) focused = effect.value
    return focused
  },
})

/** The editor reports only changes, and so never that a note was opened in it while it had the focus. */
const followFocus = ViewPlugin.define((view) => {
  const isBehind = () => view.state.field(editorFocusField, false) === !view.hasFocus
  const catchUp = () => {
    if (isBehind()) queueMicrotask(() => isBehind() && view.dispatch({ effects: setEditorFocus.of(view.hasFocus) }))
  }
  catchUp()
  return { update: catchUp }
})

export const editorFocus: Extension = [editorFocusField, followFocus]
