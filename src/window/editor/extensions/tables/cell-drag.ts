import type { EditorState } from '@codemirror/state'
import { offerMarkdown } from '../clipboard/index.ts'
import { isEdited, selectInCell, selectionInCell } from './cell-text.ts'

/** The cell from which text is dragged. */
let source: HTMLElement | null = null

/** Offers the dragged text of a cell as Markdown. */
export function dragCellText(cell: HTMLElement, { dataTransfer }: DragEvent, state: EditorState): void {
  const selected = isEdited(cell) ? selectionInCell(cell) : null
  if (!dataTransfer || !selected) return
  source = cell
  offerMarkdown(state, dataTransfer, cell.textContent.slice(selected.from, selected.to))
}

/**
 * Puts the cursor where something is dropped on a cell, and returns whether the caller has to insert it there. Within
 * a cell, the browser itself moves the text.
 */
export function placeDropInCell(cell: HTMLElement, event: DragEvent, { readOnly }: EditorState): boolean {
  const { dataTransfer, clientX, clientY } = event
  const isOwn = source === cell && isEdited(cell) && dataTransfer?.types.includes('text/markdown')
  source = null
  if (isOwn) return false
  event.preventDefault()
  if (!dataTransfer || readOnly) return false
  // With the focus, the cell selects its whole text, which the dropped one would replace.
  cell.focus()
  const place = document.caretPositionFromPoint(clientX, clientY)
  if (place && cell.contains(place.offsetNode)) getSelection()!.collapse(place.offsetNode, place.offset)
  else selectInCell(cell, cell.textContent.length)
  return true
}
