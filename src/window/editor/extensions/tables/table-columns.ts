import type { TableContent } from './table-model.ts'

const isNumber = /^[-+−±~≈(]?\s*(?:\p{Sc}\s*)?\p{Nd}[\p{Nd}.,٫٬'’\s]*(?:[%‰٪)]\s*)?\p{Sc}?$/u

/** Whether a column contains only numbers below its title. */
export function isNumeric([, ...rows]: readonly string[][], column: number): boolean {
  let found = false
  for (const row of rows) {
    const text = row[column]
    if (!text) continue
    if (!isNumber.test(text)) return false
    found = true
  }
  return found
}

/** Returns the widths of a long table's columns. They depend on the texts of all rows, since not all rows are drawn. */
export function columnWidths({ rows, columnCount }: Pick<TableContent, 'rows'> & { columnCount: number }): string {
  const widths = Array.from({ length: columnCount }, () => 5)
  for (const row of rows) {
    for (let column = 0; column < columnCount; column++) {
      widths[column] = Math.max(widths[column]!, Math.min(40, row[column]?.length ?? 0))
    }
  }
  return widths.map((width) => `minmax(0, ${width}fr)`).join(' ')
}
