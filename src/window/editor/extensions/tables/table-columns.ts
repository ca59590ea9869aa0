import type { TableContent } from './table-model.ts'

const isNumber = /^[-+−±~≈(]?\s*(?:\p{Sc}\s*)?\p{Nd}[\p{Nd}.,٫٬'’\s]*(?:[%‰٪)]\s*)?\p{Sc}?$/u

/** Whether a column holds numbers below its head. */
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

/** Columns of a long table are as wide as their texts are long, whichever rows are drawn. */
export function columnWidths({ rows, columnCount }: Pick<TableContent, 'rows'> & { columnCount: number }): string {
  const widths = Array.from({ length: columnCount }, () => 5)
  for (const row of rows) {
    for (let column = 0; column < columnCount; column++) {
      widths[column] = Math.max(widths[column]!, Math.min(40, row[column]?.length ?? 0))
    }
  }
  return widths.map((width) => `minmax(0, ${width}fr)`).join(' ')
}
