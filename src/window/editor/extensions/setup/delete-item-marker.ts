import type { StateCommand } from '@codemirror/state'
import { frontMatterEnd } from '#editor/dialect/index.ts'
import { isInCodeBlock } from './code-position.ts'
import { linePrefix } from './line-prefix.ts'

/**
 * Turns a list item into plain text, and an empty one into an empty line. The language's own key would put blanks in the
 * place of the marker. Nobody sees them, but they indent what is written next, and below an empty line they make it code.
 */
export const deleteItemMarker: StateCommand = ({ state, dispatch }) => {
  const { main, ranges } = state.selection
  const line = state.doc.lineAt(main.head)
  const { indent, marker } = linePrefix(line.text)
  const words = line.from + indent.length + marker.length
  if (state.readOnly || ranges.length > 1 || !main.empty || !marker || main.head !== words) return false
  if (words < frontMatterEnd(state.doc) || isInCodeBlock({ state }, words)) return false
  const quote = /^.*> ?/.exec(indent)?.[0] ?? ''
  const from = line.from + (words < line.to ? indent : quote).length
  dispatch(state.update({ changes: { from, to: words }, scrollIntoView: true, userEvent: 'delete.backward' }))
  return true
}
