import { EditorView } from '@codemirror/view'
import { shellController } from '#core/platform/shell-controller.ts'
import { parsedDocument } from '#editor/dialect/index.ts'
import { findMarkdownTables } from '../tables/find-tables.ts'
import { positionUnder, consume } from './pointer.ts'

export const editorContextMenu = EditorView.domEventHandlers({
  contextmenu(event, view) {
    const position = positionUnder(view, event)
    if (position === null) return false
    const { doc, selection } = view.state
    const { from, to } = selection.main
    // A table has a menu of its own.
    const tables = findMarkdownTables(doc, parsedDocument(doc, position))
    if (tables.some((table) => table.from <= position && position <= table.to)) return false
    const isInside = position >= from && position <= to
    const canExtractToNewNote = isInside && doc.sliceString(from, to).trim() !== ''
    return shellController.showEditorContextMenu({ canExtractToNewNote }) && consume(event)
  },
})
