import { EditorView } from '@codemirror/view'
import { getDocText } from '#editor/dialect/index.ts'

/** The third backtick of a fence brings its end along, unless one is open that it may close. */
export const fencedCodeAutoClose = EditorView.inputHandler.of((view, from, to, text) => {
  const { state } = view
  if (text !== '`' || state.readOnly || state.selection.ranges.length > 1) return false
  if (state.sliceDoc(state.doc.lineAt(from).from, from) !== '``') return false
  const fences = getDocText(state.doc).match(/^[ \t]*```/gm)?.length ?? 0
  if (fences % 2) return false
  view.dispatch({
    changes: { from, to, insert: '`\n```' },
    selection: { anchor: from + 1 },
    scrollIntoView: true,
    userEvent: 'input.type',
  })
  return true
})
