import { EditorSelection } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'

function replaceRanges(view: EditorView, write: (text: string) => { text: string; cursor: number }): boolean {
  const { state } = view
  if (state.readOnly) return false
  const changes = state.changeByRange(({ from, to }) => {
    const { text, cursor } = write(state.sliceDoc(from, to))
    return { changes: { from, to, insert: text }, range: EditorSelection.cursor(from + cursor) }
  })
  view.dispatch(changes, { scrollIntoView: true, userEvent: 'input.format' })
  return true
}

export const wrapSelectionInWikilink = (view: EditorView): boolean =>
  replaceRanges(view, (text) => ({ text: `[[${text}]]`, cursor: text.length + 2 }))

/** The cursor goes where something is still missing. */
export const insertMarkdownLink = (view: EditorView): boolean =>
  replaceRanges(view, (text) => ({ text: `[${text}]()`, cursor: text ? text.length + 3 : 1 }))
