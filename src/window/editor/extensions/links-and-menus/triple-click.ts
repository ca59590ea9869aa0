import { EditorSelection } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { positionUnder } from './pointer.ts'

/** Three clicks select the line, without its break; dragging on takes whole lines along. */
export const tripleClickLineSelection = EditorView.mouseSelectionStyle.of((view, press) => {
  if (press.button !== 0 || press.detail !== 3) return null
  const pressed = positionUnder(view, press)
  if (pressed === null) return null
  let start = pressed
  let before = view.state.selection
  return {
    update({ docChanged, changes }) {
      if (!docChanged) return
      start = changes.mapPos(start)
      before = before.map(changes)
    },
    get(event, extend, multiple) {
      const position = positionUnder(view, event)
      if (position === null) return before
      const { doc } = view.state
      const anchor = extend ? before.main.anchor : start
      const first = doc.lineAt(anchor)
      const last = doc.lineAt(position)
      const range =
        position >= anchor ? EditorSelection.range(first.from, last.to) : EditorSelection.range(first.to, last.from)
      return multiple ? before.addRange(range) : EditorSelection.create([range])
    },
  }
})
