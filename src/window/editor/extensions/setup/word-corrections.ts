import { EditorView } from '@codemirror/view'

/**
 * Takes corrections from the context menu. The browser would change the drawn text, and insert a correction elsewhere if
 * the editor draws the line anew meanwhile.
 */
export const wordCorrections = EditorView.domEventHandlers({
  beforeinput(event, view) {
    const [word] = event.getTargetRanges()
    const text = event.dataTransfer?.getData('text/plain')
    if (event.inputType !== 'insertReplacementText' || !word || !text) return false
    event.preventDefault()
    if (view.state.readOnly) return true
    const from = view.posAtDOM(word.startContainer, word.startOffset)
    const to = view.posAtDOM(word.endContainer, word.endOffset)
    view.dispatch({
      changes: { from, to, insert: text },
      selection: { anchor: from + text.length },
      userEvent: 'input.replace',
    })
    return true
  },
})
