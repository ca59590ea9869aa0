import type { EditorView } from '@codemirror/view'
import { beginDrag, dropDragged, offerMarkdown } from '../clipboard/index.ts'
import { isEdited, selectInCell, selectionInCell } from './cell-text.ts'
import { findTableAt } from './find-tables.ts'
import { tableCellStart, withinTableCell } from './table-model.ts'

/** Returns where the text of a cell begins in the note, or null if its row has fewer cells there. */
function startInNote({ state: { doc } }: EditorView, cell: HTMLElement, tableStart: number): number | null {
  const table = findTableAt(doc, tableStart)
  const row = Number(cell.dataset.row)
  const index = row && row + 1
  const prefix = table?.prefixes[index]
  if (prefix === undefined) return null
  const line = doc.line(table!.startLine + index)
  const start = tableCellStart(line.text.slice(prefix.length), Number(cell.dataset.col))
  return start === null ? null : line.from + prefix.length + start
}

/** Offers the dragged text of a cell as Markdown. */
export function dragCellText(cell: HTMLElement, { dataTransfer }: DragEvent, view: EditorView, tableStart: number) {
  const selected = isEdited(cell) ? selectionInCell(cell) : null
  if (!dataTransfer || !selected) return
  const { from, to } = selected
  offerMarkdown(view.state, dataTransfer, cell.textContent.slice(from, to))
  const start = startInNote(view, cell, tableStart)
  if (start !== null) beginDrag(view, { from: start + from, to: start + to })
}

/** Takes what is dropped on a cell. If it comes from elsewhere, this puts the cursor there and returns true. */
export function dropInCell(cell: HTMLElement, event: DragEvent, view: EditorView, tableStart: number): boolean {
  const { dataTransfer, clientX, clientY } = event
  event.preventDefault()
  if (!dataTransfer || view.state.readOnly) return false
  // With the focus, the cell selects its whole text, which the dropped one would replace.
  cell.focus()
  const place = document.caretPositionFromPoint(clientX, clientY)
  if (place && cell.contains(place.offsetNode)) getSelection()!.collapse(place.offsetNode, place.offset)
  else selectInCell(cell, cell.textContent.length)
  const start = startInNote(view, cell, tableStart)
  return start === null || !dropDragged(event, view, start + selectionInCell(cell)!.to, withinTableCell)
}
