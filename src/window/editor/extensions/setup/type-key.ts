import { Prec, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { signOf } from '#shared/shortcut-key.ts'

/** For a press that came before the editor could take it. Whatever answers to typing does. */
export function typeKey(view: EditorView, event: KeyboardEvent): boolean {
  const sign = signOf(event)
  if (sign === null) return false
  const { from, to } = view.state.selection.main
  const insert = () =>
    view.state.update(view.state.replaceSelection(sign), { userEvent: 'input.type', scrollIntoView: true })
  const isHandled = view.state.facet(EditorView.inputHandler).some((handle) => handle(view, from, to, sign, insert))
  if (!isHandled) view.dispatch(insert())
  return true
}

/** For keys that the window has held back, the browser itself types nothing. */
export const typesHeldKeys: Extension = Prec.lowest(
  EditorView.domEventHandlers({ keydown: (event, view) => !event.isTrusted && typeKey(view, event) }),
)
