import { EditorState, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { uiController, uiStore } from '#core/workspace/index.ts'
import { signOf } from '#shared/shortcut-key.ts'

/** For each key that writes nothing. A message that is still shown isn't repeated. */
function tell(...[message, ...rest]: Parameters<typeof uiController.showToast>): void {
  if (uiStore.getState().toast?.message !== message) uiController.showToast(message, ...rest)
}

function offerToWrite(view: EditorView): void {
  const onPress = () => {
    uiStore.getState().setPreviewMode(false)
    view.focus()
  }
  tell('Preview mode is on', 'info', { label: 'Write', onPress })
}

/**
 * A previewed note can't be changed, but keeps its cursor, with which text is selected. Whoever types there is told why
 * nothing is written.
 */
export const previewOnly: Extension = [
  EditorState.readOnly.of(true),
  EditorView.domEventObservers({
    beforeinput: ({ inputType }, view) => void (inputType.startsWith('insert') && offerToWrite(view)),
    paste: (_event, view) => offerToWrite(view),
  }),
]

export const ONLY_READABLE = 'This note can only be read here'

const sayWhy = () => tell(ONLY_READABLE, 'warning')

/** The note's callout says so as well, but nobody who types without seeing it hears that. */
export const sayOnlyReadable: Extension = EditorView.domEventHandlers({
  keydown: (event) => void (signOf(event)?.trim() && sayWhy()),
  paste: sayWhy,
})
