import { EditorState, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { uiController, uiStore } from '#core/workspace/index.ts'

function offerToWrite(view: EditorView): void {
  const onPress = () => {
    uiStore.getState().setPreviewMode(false)
    view.focus()
  }
  uiController.showToast('Preview mode is on', 'info', { label: 'Write', onPress })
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
