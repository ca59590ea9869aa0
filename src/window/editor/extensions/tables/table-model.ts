import type { Text } from '@codemirror/state'
import { findTableAt, type FoundTable } from './find-tables.ts'

export type TableAlignment = 'left' | 'center' | 'right' | null

export interface TableContent {
  /** One alignment for each cell of the separator line. */
  alignments: TableAlignment[]
  /** The cells of each row in Markdown, without the spaces around them. The first row is the header. */
  rows: string[][]
}

export interface MarkdownTableModel extends TableContent {
  range: FoundTable
}

/** Matches a pipe between cells. A pipe behind an odd number of backslashes belongs to the text. */
const separator = /\|(?<=(?:^|[^\\])(?:\\\\)*\|)/

export function splitTableRow(line: string): string[] {
  const text = line.trim()
  const cells = text.split(separator)
  if (cells.length > 1) {
    if (text.startsWith('|')) cells.shift()
    if (!cells.at(-1)!.trim()) cells.pop()
  }
  return cells.map((cell) => cell.trim())
}

/** Returns the column at an offset in a row, and the offset within the cell. */
export function tableCellAtOffset(line: string, offset: number): { column: number; offset: number } {
  const cells = line.slice(0, offset).split(separator)
  const column = Math.max(0, cells.length - (line.trimStart().startsWith('|') ? 2 : 1))
  return { column, offset: cells.at(-1)!.trimStart().length }
}

export const tableColumnAtOffset = (line: string, offset: number): number => tableCellAtOffset(line, offset).column

/** Returns where the text of a cell begins in a row, or null if the row has fewer cells. */
export function tableCellStart(line: string, column: number): number | null {
  const cells = line.split(separator)
  const index = column + (line.trimStart().startsWith('|') ? 1 : 0)
  const cell = cells[index]
  if (cell === undefined || (index === cells.length - 1 && !cell.trim())) return null
  const start = cells.slice(0, index).reduce((length, one) => length + one.length + 1, 0)
  return start + (cell.trim() ? cell.search(/\S/) : Math.min(1, cell.length))
}

export const parseTableAlignments = (separatorLine: string): TableAlignment[] =>
  splitTableRow(separatorLine).map((cell) => {
    if (cell.endsWith(':')) return cell.startsWith(':') ? 'center' : 'right'
    return cell.startsWith(':') ? 'left' : null
  })

/** Parses the lines of a table, without the text before its rows. */
export function parseTableLines([header = '', separator = '', ...body]: readonly string[]): TableContent {
  const alignments = parseTableAlignments(separator)
  const rows = [header, ...body].map((line) => padded(splitTableRow(line), alignments.length, ''))
  return { alignments, rows }
}

export function parseMarkdownTable(doc: Text, position: number): MarkdownTableModel | null {
  const range = findTableAt(doc, position)
  if (!range) return null
  const lines = range.prefixes.map((prefix, index) => doc.line(range.startLine + index).text.slice(prefix.length))
  return { range, ...parseTableLines(lines) }
}

export const tableColumnCount = ({ alignments, rows }: TableContent): number =>
  rows.reduce((most, row) => Math.max(most, row.length), alignments.length)

export function padded<Item>(items: Item[], length: number, empty: Item): Item[] {
  while (items.length < length) items.push(empty)
  return items
}

/** Returns a text so that it can stand within a cell. */
export const withinTableCell = (text: string): string =>
  text
    .replace(/\r\n?|\n/g, '<br>')
    .replace(/(?<!\\)(\\*)\|/g, (pipe, slashes: string) => (slashes.length % 2 ? pipe : `${slashes}\\|`))

/** Returns a text as Markdown for a cell. */
export const normalizeTableCell = (text: string): string => withinTableCell(text).trim()

export const formatTableRow = (cells: readonly string[]): string => `| ${cells.map(normalizeTableCell).join(' | ')} |`

const markers = { left: ':---', center: ':---:', right: '---:' }

/** Writes a table. A moved row takes the prefix of its new line, such as quote marks. */
export function formatMarkdownTable({ alignments, rows }: TableContent, prefixes: readonly string[]): string {
  const [header, ...body] = rows
  if (!header || !alignments.length) return ''
  const separator = alignments.map((alignment) => (alignment ? markers[alignment] : '---'))
  return [header, separator, ...body]
    .map((row, index) => (prefixes[index] ?? prefixes[1] ?? '') + formatTableRow(row))
    .join('\n')
}
