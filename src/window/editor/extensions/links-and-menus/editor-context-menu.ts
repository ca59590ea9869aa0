import { EditorView } from '@codemirror/view'
import { shellController } from '#core/platform/shell-controller.ts'
import { parsedDocument, type TextRange } from '#editor/dialect/index.ts'
import { findMarkdownTables } from '../tables/find-tables.ts'
import { consume, elementUnder, isByKey, positionUnder } from './pointer.ts'

/** The Markdown of the picture that was clicked, without the blanks around it. */
function pictureUnder(event: Event, view: EditorView): TextRange | null {
  const picture = elementUnder(event, '.cm-image-container, .cm-attachment-image, .cm-mermaid-container')
  if (!picture) return null
  const start = view.posAtDOM(picture)
  let end = start
  for (const decorations of view.state.facet(EditorView.decorations)) {
    const set = typeof decorations === 'function' ? decorations(view) : decorations
    set.between(start, start, (from, to, { spec }) => {
      if (from === start && spec.widget) end = Math.max(end, to)
    })
  }
  const text = view.state.sliceDoc(start, end)
  const from = start + text.length - text.trimStart().length
  return { from, to: from + text.trim().length }
}

export const editorContextMenu = EditorView.domEventHandlers({
  contextmenu(event, view) {
    const { doc, selection } = view.state
    const position = isByKey(event, view) ? selection.main.head : positionUnder(view, event)
    if (position === null) return false
    const { from, to } = selection.main
    // A table has a menu of its own.
    const tables = findMarkdownTables(doc, parsedDocument(doc, position))
    if (tables.some((table) => table.from <= position && position <= table.to)) return false
    const picture = isByKey(event, view) ? null : pictureUnder(event, view)
    // With nothing selected, Cut and Copy take the line of the cursor, which may be out of sight.
    if (picture && (picture.from < from || picture.to > to))
      view.dispatch({ selection: { anchor: picture.from, head: picture.to } })
    const isInside = position >= from && position <= to
    const canExtractToNewNote = isInside && doc.sliceString(from, to).trim() !== ''
    return shellController.showEditorContextMenu({ canExtractToNewNote }) && consume(event)
  },
})
