import { EditorView } from '@codemirror/view'
import { addFloatingMenuItem, createFloatingMenu, dismissFloatingMenu } from '../links-and-menus/floating-menu.ts'
import { positionUnder, consume } from '../links-and-menus/pointer.ts'
import { cellOf, focusCell, tableStart } from './cell-editing.ts'
import { shownText } from './cell-text.ts'
import { findTableAt } from './find-tables.ts'
import {
  appendTableColumn,
  appendTableRow,
  deleteTableColumn,
  deleteTableRow,
  duplicateTableColumn,
  duplicateTableRow,
  insertTableColumn,
  insertTableRow,
  moveTableColumn,
  moveTableRow,
  setTableColumnAlignment,
  sortTableRows,
  tableAtPosition,
} from './table-operations.ts'

type Item = [label: string, action: () => void]

const edge = 8

function cellItems(view: EditorView, container: HTMLElement, cell: HTMLElement): Item[] {
  const start = tableStart(view, container)
  const row = Number(cell.dataset.row)
  const column = Number(cell.dataset.col)
  const leaveCells = () => {
    const active = document.activeElement
    if (active instanceof HTMLElement && container.contains(active)) active.blur()
  }
  /** The next words are for the new cells. In the clicked one, they would replace its text, which the click selects. */
  const insert = (add: () => boolean, toRow: number, toColumn: number) => () => {
    leaveCells()
    if (add()) focusCell(view, start, toRow, toColumn)
  }
  const sort = (direction: 'ascending' | 'descending') => () => {
    leaveCells()
    const texts = tableAtPosition(view, start)?.rows.map((cells) => shownText(cells[column] ?? ''))
    sortTableRows(view, start, column, direction, texts ?? [])
    focusCell(view, start, row, column)
  }
  return [
    ['Insert row above', insert(() => insertTableRow(view, start, row), row, column)],
    ['Insert row below', insert(() => insertTableRow(view, start, row + 1), row + 1, column)],
    ['Move row up', () => moveTableRow(view, start, row, row - 1)],
    ['Move row down', () => moveTableRow(view, start, row, row + 1)],
    ['Duplicate row', () => duplicateTableRow(view, start, row)],
    ['Delete row', () => deleteTableRow(view, start, row)],
    ['Insert column left', insert(() => insertTableColumn(view, start, column), row, column)],
    ['Insert column right', insert(() => insertTableColumn(view, start, column + 1), row, column + 1)],
    ['Move column left', () => moveTableColumn(view, start, column, column - 1)],
    ['Move column right', () => moveTableColumn(view, start, column, column + 1)],
    ['Duplicate column', () => duplicateTableColumn(view, start, column)],
    ['Delete column', () => deleteTableColumn(view, start, column)],
    ['Align left', () => setTableColumnAlignment(view, start, column, 'left')],
    ['Align center', () => setTableColumnAlignment(view, start, column, 'center')],
    ['Align right', () => setTableColumnAlignment(view, start, column, 'right')],
    ['Sort A to Z', sort('ascending')],
    ['Sort Z to A', sort('descending')],
  ]
}

const tableItems = (view: EditorView, position: number): Item[] => [
  ['Add Row', () => appendTableRow(view, position)],
  ['Add Column', () => appendTableColumn(view, position)],
  ['Delete Row', () => deleteTableRow(view, position)],
  ['Delete Column', () => deleteTableColumn(view, position)],
]

function showMenu(items: readonly Item[], x: number, y: number) {
  const menu = createFloatingMenu('cm-table-context-menu', x, y)
  for (const [label, action] of items) addFloatingMenuItem(menu, label, action)
  document.body.append(menu)
  const { width, height } = menu.getBoundingClientRect()
  menu.style.left = `${Math.max(edge, Math.min(x, innerWidth - width - edge))}px`
  menu.style.top = `${Math.max(edge, Math.min(y, innerHeight - height - edge))}px`
  dismissFloatingMenu(menu)
}

export const tableContextMenu = EditorView.domEventHandlers({
  contextmenu(event, view) {
    if (view.state.readOnly) return false
    const container = event.target instanceof Element ? event.target.closest<HTMLElement>('.cm-table-container') : null
    const position = container ? tableStart(view, container) : positionUnder(view, event)
    if (position === null || !findTableAt(view.state.doc, position)) return false
    const cell = cellOf(event.target)
    const items = container && cell ? cellItems(view, container, cell) : tableItems(view, position)
    showMenu(items, event.clientX, event.clientY)
    return consume(event)
  },
})
