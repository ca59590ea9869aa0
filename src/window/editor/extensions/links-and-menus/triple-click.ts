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
      // Behind a folded title, the position is in the text that is folded away.
      const lineOf = (place: number) => view.state.doc.lineAt(view.lineBlockAt(place).from)
      const anchor = extend ? before.main.anchor : start
      const first = lineOf(anchor)
      const last = lineOf(position)
      const range =
        position >= anchor ? EditorSelection.range(first.from, last.to) : EditorSelection.range(first.to, last.from)
      return multiple ? before.addRange(range) : EditorSelection.create([range])
    },
  }
})
