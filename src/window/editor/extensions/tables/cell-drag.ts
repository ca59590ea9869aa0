import type { EditorView } from '@codemirror/view'
import { beginDrag, dropDragged, offerMarkdown } from '../clipboard/index.ts'
import { selectionInNote } from './cell-place.ts'
import { isEdited, selectInCell, selectionInCell } from './cell-text.ts'
import { withinTableCell } from './table-model.ts'

/** Offers the dragged text of a cell as Markdown. */
export function dragCellText(cell: HTMLElement, { dataTransfer }: DragEvent, view: EditorView) {
  const selected = isEdited(cell) ? selectionInCell(cell) : null
  if (!dataTransfer || !selected) return
  const inNote = selectionInNote(view, cell)
  offerMarkdown(view.state, dataTransfer, cell.textContent.slice(selected.from, selected.to), inNote ?? undefined)
  if (inNote) beginDrag(view, inNote)
}

/** Takes what is dropped on a cell. If it comes from elsewhere, this puts the cursor there and returns true. */
export function dropInCell(cell: HTMLElement, event: DragEvent, view: EditorView): boolean {
  const { dataTransfer, clientX, clientY } = event
  event.preventDefault()
  if (!dataTransfer || view.state.readOnly) return false
  // With the focus, the cell selects its whole text, which the dropped one would replace.
  cell.focus()
  const place = document.caretPositionFromPoint(clientX, clientY)
  if (place && cell.contains(place.offsetNode)) getSelection()!.collapse(place.offsetNode, place.offset)
  else selectInCell(cell, cell.textContent.length)
  const inNote = selectionInNote(view, cell)
  return !inNote || !dropDragged(event, view, inNote.to, withinTableCell)
}
