import type { EditorView } from '@codemirror/view'
import { focusCell } from './cell-editing.ts'
import { tableStart } from './cell-place.ts'
import { tableColumnCount } from './table-model.ts'
import {
  appendTableColumn,
  appendTableRow,
  deleteTableColumn,
  deleteTableRow,
  tableAtPosition,
} from './table-operations.ts'

type Action = (view: EditorView, start: number) => void

const deleteTable: Action = (view, start) => {
  const table = tableAtPosition(view, start)
  if (!table) return
  const { from, to } = table.range
  view.dispatch({ changes: { from, to }, selection: { anchor: from }, userEvent: 'delete.table' })
  view.focus()
}

const addRow: Action = (view, start) => {
  const rows = tableAtPosition(view, start)?.rows.length
  if (rows && appendTableRow(view, start)) focusCell(view, start, rows, 0)
}

const addColumn: Action = (view, start) => {
  const table = tableAtPosition(view, start)
  if (table && appendTableColumn(view, start)) focusCell(view, start, 0, tableColumnCount(table))
}

const deleteLastRow: Action = (view, start) => {
  const table = tableAtPosition(view, start)
  if (table) deleteTableRow(view, start, table.rows.length - 1)
}

const deleteLastColumn: Action = (view, start) => {
  const table = tableAtPosition(view, start)
  if (table) deleteTableColumn(view, start, tableColumnCount(table) - 1)
}

/**
 * Adds the buttons of a table. They appear when the pointer is over the table, in space that is always reserved for
 * them.
 */
export function addTableButtons(container: HTMLElement, view: EditorView) {
  const button = (text: string, label: string, name: string, action: Action) => {
    const element = document.createElement('button')
    element.type = 'button'
    element.tabIndex = -1
    element.className = `cm-table-btn ${name}`
    element.textContent = text
    element.title = element.ariaLabel = label
    element.addEventListener('mousedown', (event) => {
      event.preventDefault()
      event.stopPropagation()
    })
    element.addEventListener('click', () => {
      if (!view.state.readOnly) action(view, tableStart(view, container))
    })
    return element
  }
  const group = (name: string, ...buttons: HTMLElement[]) => {
    const element = document.createElement('div')
    element.className = name
    element.append(...buttons)
    return element
  }
  container.append(
    button('×', 'Delete table', 'cm-table-delete-table-btn', deleteTable),
    group(
      'cm-table-row-btns',
      button('+', 'Add row', 'cm-table-add-btn', addRow),
      button('−', 'Delete last row', 'cm-table-del-btn', deleteLastRow),
    ),
    group(
      'cm-table-col-btns',
      button('+', 'Add column', 'cm-table-add-btn', addColumn),
      button('−', 'Delete last column', 'cm-table-del-btn', deleteLastColumn),
    ),
  )
}
