import { EditorSelection } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { elementUnder, positionUnder } from '../../extensions/links-and-menus/pointer.ts'
import { previewModeFacet } from '../../extensions/live-preview/index.ts'

/**
 * A click on a diagram puts the cursor into its code. The editor would put it before or behind the fences, where a typed
 * word breaks the block.
 */
export const clickIntoCode = EditorView.mouseSelectionStyle.of((view, press) => {
  const diagram = elementUnder(press, '.cm-mermaid-container')
  if (!diagram || press.button !== 0 || view.state.facet(previewModeFacet)) return null
  const { doc } = view.state
  const fence = doc.lineAt(view.posAtDOM(diagram)).number
  let start = doc.line(Math.min(fence + 1, doc.lines)).to
  let before = view.state.selection
  return {
    update({ docChanged, changes }) {
      if (!docChanged) return
      start = changes.mapPos(start)
      before = before.map(changes)
    },
    get(event, extend, multiple) {
      const isInside = event.target instanceof Node && diagram.contains(event.target)
      const head = (isInside ? null : positionUnder(view, event)) ?? start
      if (extend) return before.replaceRange(before.main.extend(head))
      const range = EditorSelection.range(start, head)
      return multiple ? before.addRange(range) : EditorSelection.create([range])
    },
  }
})
