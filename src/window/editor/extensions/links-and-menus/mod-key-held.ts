import { EditorView } from '@codemirror/view'
import './links.css'

const isModKey = ({ key }: KeyboardEvent) => key === 'Meta' || key === 'Control'

/** Shows by the pointer that a click would follow a link now. */
export const modKeyHeldMarker = EditorView.domEventHandlers({
  keydown(event, view) {
    if (isModKey(event)) view.dom.classList.add('cm-mod-held')
  },
  keyup(event, view) {
    if (isModKey(event)) view.dom.classList.remove('cm-mod-held')
  },
  blur: (_, view) => view.dom.classList.remove('cm-mod-held'),
})
