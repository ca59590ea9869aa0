import { detectLineDirection } from '../setup/line-direction.ts'
import { setCellText } from './cell-text.ts'
import type { TableAlignment, TableContent } from './table-model.ts'

export interface TableGrid extends TableContent {
  columnCount: number
  readOnly: boolean
}

type CellName = 'th' | 'td'

const isNumber = /^[-+−±~≈(]?\s*\p{Sc}?\s*\p{Nd}[\p{Nd}.,٫٬'’\s]*[%‰٪)]?\s*\p{Sc}?$/u

function makeCell(name: CellName, row: number, column: number, readOnly: boolean): HTMLTableCellElement {
  const cell = document.createElement(name)
  cell.dataset.row = String(row)
  cell.dataset.col = String(column)
  if (!readOnly) cell.contentEditable = 'plaintext-only'
  return cell
}

function makeRow(texts: readonly string[], index: number, { columnCount, readOnly }: TableGrid): HTMLTableRowElement {
  const row = document.createElement('tr')
  for (let column = 0; column < columnCount; column++) {
    const cell = makeCell(index ? 'td' : 'th', index, column, readOnly)
    setCellText(cell, texts[column] ?? '')
    row.append(cell)
  }
  return row
}

function updateRow(row: HTMLTableRowElement, texts: readonly string[]) {
  for (const [column, cell] of [...row.cells].entries()) setCellText(cell, texts[column] ?? '')
}

export function drawGrid(table: HTMLTableElement, grid: TableGrid) {
  const head = document.createElement('thead')
  const body = document.createElement('tbody')
  head.append(makeRow(grid.rows[0]!, 0, grid))
  body.append(...grid.rows.slice(1).map((texts, index) => makeRow(texts, index + 1, grid)))
  table.replaceChildren(head, body)
}

const isSameRow = (a: readonly string[], b: readonly string[]) => a === b || (a.length === b.length && a.every((text, index) => text === b[index]))

/** Leaves every row alone that is still there, and with it the cursor in one of its cells. */
export function updateGrid(table: HTMLTableElement, before: TableGrid, grid: TableGrid) {
  if (before.columnCount !== grid.columnCount || before.readOnly !== grid.readOnly) {
    drawGrid(table, grid)
    return
  }
  const [, ...oldRows] = before.rows
  const [head, ...rows] = grid.rows
  updateRow(table.tHead!.rows[0]!, head!)

  const body = table.tBodies[0]!
  const shorter = Math.min(oldRows.length, rows.length)
  let start = 0
  while (start < shorter && isSameRow(oldRows[start]!, rows[start]!)) start++
  let end = 0
  while (end < shorter - start && isSameRow(oldRows.at(-1 - end)!, rows.at(-1 - end)!)) end++

  const elements = [...body.rows].slice(start, oldRows.length - end)
  const changed = rows.slice(start, rows.length - end)
  changed.forEach((texts, index) => {
    const row = elements[index]
    if (row) updateRow(row, texts)
    else body.insertBefore(makeRow(texts, start + index + 1, grid), body.rows[start + index] ?? null)
  })
  for (const row of elements.slice(changed.length)) row.remove()
  if (oldRows.length === rows.length) return
  for (const row of [...body.rows].slice(start)) {
    for (const cell of row.cells) cell.dataset.row = String(row.rowIndex)
  }
}

const isNumeric = (rows: readonly string[][], column: number) => {
  const texts = rows.slice(1).flatMap((row) => row[column] || [])
  return texts.length > 0 && texts.every((text) => isNumber.test(text))
}

/** Columns stand as the note says. Numbers without a word about it stand at the end, where they can be compared. */
export function alignGrid(table: HTMLTableElement, { alignments, rows, columnCount }: TableGrid) {
  const sides: (TableAlignment | 'end')[] = []
  for (let column = 0; column < columnCount; column++) {
    sides.push(alignments[column] ?? (isNumeric(rows, column) ? 'end' : null))
  }
  for (const row of table.rows) {
    for (const [column, cell] of [...row.cells].entries()) {
      const side = sides[column] ?? ''
      if ((cell.dataset.align ?? '') === side) continue
      if (side) cell.dataset.align = side
      else delete cell.dataset.align
    }
  }
  const direction = detectLineDirection(rows[0]!.join(' '))
  if (direction === 'auto') table.removeAttribute('dir')
  else table.dir = direction
}
