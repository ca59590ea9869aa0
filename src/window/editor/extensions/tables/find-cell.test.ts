import { expect, test } from 'vitest'
import { findCell } from './find-cell.ts'

const rows = (text: string) => text.split('\n').map((line) => line.split('|'))
const table = 'Part|Price|Left\nSink|5|5\nLamp|5|5\n||'

test.each([
  ['Part|Price|Left|New\nSink|5|5|\nLamp|5|5|\n|||', [1, 0], [1, 0]],
  ['New|Part|Price|Left\n1|Sink|5|5\n2|Lamp|5|5\n|||', [2, 2], [2, 3]],
  ['Part|Left\nSink|5\nLamp|5\n|', [2, 2], [2, 1]],
  ['Part|Price|Left\nLamp|5|5\nDoor|5|7\n||', [2, 0], [1, 0]],
  ['Part|Price|Left\nLamp|5|5\nSink|6|5\n||', [1, 0], [2, 0]],
  ['Part|Price|Left|New\nSink|5|5|\nLamp|5|5|\n|||', [3, 1], [3, 1]],
  ['Part\nSink', [3, 2], [1, 0]],
])('a cell is found again in %j', (after, [row, column], [newRow, newColumn]) => {
  expect(findCell(rows(table), { row: row!, column: column! }, rows(after))).toEqual({ row: newRow, column: newColumn })
})
