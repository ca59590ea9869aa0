import { EditorSelection, EditorState, Prec } from '@codemirror/state'
import { EditorView, keymap, type Command } from '@codemirror/view'
import { walkIntoCell } from './cell-editing.ts'
import { findTableAt, type FoundTable } from './find-tables.ts'
import { tableDecorationsField } from './table-decorations.ts'
import { parseTableAlignments, splitTableRow } from './table-model.ts'

/** The table that hides a position. */
function drawnTableAround(state: EditorState, position: number): { from: number; to: number } | null {
  let found = null
  state.field(tableDecorationsField).decorations.between(position, position, (from, to) => {
    if (from < position && position < to) found = { from, to }
  })
  return found
}

/** The cursor steps over a table: nobody could see it between the characters of one. */
const stepOver = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.selection || transaction.docChanged || !transaction.isUserEvent('select')) return transaction
  const { startState, newSelection } = transaction
  const { anchor, head, empty } = newSelection.main
  const table = newSelection.ranges.length === 1 && drawnTableAround(startState, head)
  // What the search has found stays selected.
  if (!table || (!empty && anchor > table.from && anchor < table.to)) return transaction
  const edge = head > startState.selection.main.head ? table.to : table.from
  return [transaction, { selection: EditorSelection.single(empty ? edge : anchor, edge) }]
})

/** Whether a row that is written by hand is finished. */
const isWholeRow = (row: string, columns: number) => row.trimEnd().endsWith('|') && splitTableRow(row).length >= columns

/** What has to stand before and after a text so that it does not become a part of the table that it touches. */
function besideTable(state: EditorState, position: number, text: string): [before: string, after: string] | null {
  const { doc } = state
  let table: FoundTable | null = null
  state.field(tableDecorationsField).decorations.between(position - 1, position, (from, to) => {
    if (from === position || to === position || to === position - 1) table = findTableAt(doc, from)
  })
  if (!table) return null
  const { from, to, prefixes, startLine, separatorLine, endLine } = table as FoundTable
  if (position === from) return ['', '\n']
  // A "|" begins another row.
  if (position > to) return doc.lineAt(position).length || text === '|' ? null : ['\n', '']
  const rowAt = (line: number) => doc.line(line).text.slice(prefixes[line - startLine]!.length)
  const columns = parseTableAlignments(rowAt(separatorLine)).length
  const prefix = prefixes[1]!
  return isWholeRow(rowAt(endLine), columns) ? [`\n${prefix.trimEnd()}\n${prefix}`, ''] : ['', '']
}

/** Whether a key writes its character; input methods and dead keys write by themselves. */
const isCharacter = (event: KeyboardEvent) =>
  [...event.key].length === 1 &&
  !event.isComposing &&
  (event.getModifierState('AltGraph') || !(event.ctrlKey || event.metaKey || event.altKey))

/**
 * Words typed right before or after a table are text, not cells. The page has no place for a cursor at the edges of a
 * table, so the browser would lose what is typed there.
 */
const typeBeside = EditorView.domEventHandlers({
  keydown(event, view) {
    const { state } = view
    const { ranges, main } = state.selection
    const text = event.key
    if (!isCharacter(event) || state.readOnly || ranges.length > 1 || !main.empty) return false
    if (!state.field(tableDecorationsField).decorations.size) return false
    const parts = besideTable(state, main.head, text)
    if (!parts) return false
    const [before, after] = parts
    view.dispatch({
      changes: { from: main.head, insert: before + text + after },
      selection: { anchor: main.head + before.length + text.length },
      userEvent: 'input.type',
      scrollIntoView: true,
    })
    return true
  },
})

/** From the line above a table the cursor goes down into its cells, and from the line below up. */
const walkInto = (down: boolean): Command => (view) => {
  const { state } = view
  const { ranges, main } = state.selection
  if (state.readOnly || ranges.length > 1 || !main.empty) return false
  const line = state.doc.lineAt(main.head)
  const edge = down ? line.to + 1 : line.from - 1
  let start: number | null = null
  state.field(tableDecorationsField).decorations.between(Math.max(0, line.from - 1), Math.min(line.to + 1, state.doc.length), (from, to) => {
    if ((down ? from : to) === edge || (down ? from : to) === main.head) start = from
  })
  if (start === null) return false
  // A long line has more rows than one.
  const next = view.moveVertically(main, down).head
  if (next >= line.from && next <= line.to && next !== main.head) return false
  return walkIntoCell(view, start, down ? 0 : Infinity, 0)
}

const walkKeys = Prec.high(
  keymap.of([
    { key: 'ArrowDown', run: walkInto(true) },
    { key: 'ArrowUp', run: walkInto(false) },
  ]),
)

export const besideTables = [stepOver, typeBeside, walkKeys]
