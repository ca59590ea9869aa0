import { Prec, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { signOf } from '#shared/shortcut-key.ts'

/** Whatever answers to typing does. */
function typeKey(event: KeyboardEvent, view: EditorView): boolean {
  const sign = event.isTrusted ? null : signOf(event)
  if (sign === null) return false
  const { from, to } = view.state.selection.main
  const insert = () =>
    view.state.update(view.state.replaceSelection(sign), { userEvent: 'input.type', scrollIntoView: true })
  const isHandled = view.state.facet(EditorView.inputHandler).some((handle) => handle(view, from, to, sign, insert))
  if (!isHandled) view.dispatch(insert())
  return true
}

/** For keys that were held until the editor could take them, the browser itself types nothing. */
export const typesHeldKeys: Extension = Prec.lowest(EditorView.domEventHandlers({ keydown: typeKey }))
