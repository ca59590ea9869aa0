import { Text, type EditorState } from '@codemirror/state'
import { pastedLine, readPage } from '../clipboard/index.ts'
import { parseMarkdownTable } from './table-model.ts'

/**
 * Matches a cell in quotation marks. Spreadsheets write these around a cell that contains a line break, and double the
 * marks inside it.
 */
const quotedCell = /"((?:[^"\t]|"")*)"(?=[\t\n]|$)/y
const plainCell = /[^\t\n]*/y

/** Returns the cell that begins at a position, and where it ends. */
function readCell(text: string, at: number): { cell: string; end: number } {
  quotedCell.lastIndex = plainCell.lastIndex = at
  const quoted = quotedCell.exec(text)?.[1]
  if (quoted?.includes('\n')) return { cell: quoted.replaceAll('""', '"'), end: quotedCell.lastIndex }
  const [cell] = plainCell.exec(text)!
  return { cell, end: at + cell.length }
}

/** Returns the rows of a text in which tabs separate the cells. */
export function readTsv(text: string): string[][] {
  const lines = text.replace(/\r\n?/g, '\n').replace(/\n$/, '')
  const rows: string[][] = [[]]
  for (let at = 0; at <= lines.length;) {
    const { cell, end } = readCell(lines, at)
    rows.at(-1)!.push(cell)
    if (lines[end] === '\n') rows.push([])
    at = end + 1
  }
  return rows
}

/** Returns the text for a single cell, without the quotation marks that a spreadsheet has added to it. */
export function pastedText(state: EditorState, data: DataTransfer): string {
  const text = pastedLine(state, data)
  const rows = /<table\b/i.test(data.getData('text/html')) ? readTsv(text) : []
  return rows.length === 1 && rows[0]!.length === 1 ? rows[0]![0]! : text
}

/** Returns the cells in Markdown if the clipboard contains a table of several cells and nothing else. */
export function pastedCells(state: EditorState, data: DataTransfer): string[][] | null {
  const doc = Text.of((readPage(state, data)?.markdown ?? '').split('\n'))
  const table = parseMarkdownTable(doc, 0)
  return table?.range.to === doc.length ? table.rows : null
}
