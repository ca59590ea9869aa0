import { EditorSelection } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { previewModeFacet } from './preview-state.ts'

/**
 * A click on a drawn diagram or formula puts the cursor into its text. The editor would put it before or behind the
 * fences, where a typed word breaks the block.
 */
export const clickIntoBlock = EditorView.mouseSelectionStyle.of((view, press) => {
  const block = press.target instanceof Element && press.target.closest('.cm-mermaid-container, .cm-math-display')
  if (!block || press.button !== 0 || view.state.facet(previewModeFacet)) return null
  const { doc } = view.state
  const from = view.posAtDOM(block)
  const fence = doc.lineAt(from)
  // A formula may also begin beside its marks.
  const isFence = /^(?:`{3}|~{3}|\$\$\s*$)/.test(doc.sliceString(from, fence.to))
  if (!isFence || fence.number === doc.lines) return null
  let start = doc.line(fence.number + 1).to
  let before = view.state.selection
  return {
    update({ docChanged, changes }) {
      if (!docChanged) return
      start = changes.mapPos(start)
      before = before.map(changes)
    },
    get(event, extend, multiple) {
      const isInside = event.target instanceof Node && block.contains(event.target)
      const head = (isInside ? null : view.posAtCoords({ x: event.clientX, y: event.clientY })) ?? start
      if (extend) return before.replaceRange(before.main.extend(head))
      const range = EditorSelection.range(start, head)
      return multiple ? before.addRange(range) : EditorSelection.create([range])
    },
  }
})
