import { indentUnit } from '@codemirror/language'
import { EditorSelection, type ChangeSpec, type Line } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { foldedLineEnd } from '../folding/folded-lines.ts'
import { selectedLineNumbers } from '../formatting/selected-lines.ts'
import { isInCodeBlock } from '../setup/code-position.ts'
import { indentUnitAt } from '../setup/indentation.ts'
import { levelLength, nextOrderedNumber, outdentLength, parseListMarker } from './list-marker.ts'

type Direction = 1 | -1

function dispatchIndent(view: EditorView, specs: ChangeSpec, userEvent: string) {
  const changes = view.state.changes(specs)
  view.dispatch({ changes, selection: view.state.selection.map(changes, 1), userEvent })
}

/** Returns false if the selection contains lines that are no list items. */
export function shiftListItems(view: EditorView, direction: Direction): boolean {
  const { state } = view
  if (state.readOnly) return false
  const numbers = new Set(selectedLineNumbers(state))
  const lines = [...numbers].map((number) => state.doc.line(number))
  const unit = state.facet(indentUnit)
  const changes: ChangeSpec[] = []
  for (const line of lines) {
    const marker = parseListMarker(line.text)
    if (!marker || isInCodeBlock(view, line.to)) return false
    if (direction < 0 && !marker.indentLen) continue
    const removed = direction < 0 ? outdentLength(state, line.number, marker) : 0
    const shift = ({ from, text }: Line) => {
      if (direction > 0) return { from, insert: text && unit }
      return { from, to: from + Math.min(removed, /^[ \t]*/.exec(text)![0].length) }
    }
    changes.push(shift(line))
    // What is folded away below an item belongs to it.
    const lastHidden = state.doc.lineAt(foldedLineEnd(state, line)).number
    for (let hidden = line.number + 1; hidden <= lastHidden; hidden++)
      if (!numbers.has(hidden)) changes.push(shift(state.doc.line(hidden)))
    if (lines.length > 1 || !marker.isNumbered) continue
    const indentLength = direction < 0 ? marker.indentLen - removed : marker.indentLen + unit.length
    const number = nextOrderedNumber(state.doc, line.number, indentLength)
    const from = line.from + marker.indentLen
    changes.push({ from, to: from + marker.markerFull.length, insert: `${number}${marker.orderedDelimiter} ` })
  }
  if (!changes.length) return false
  dispatchIndent(view, changes, 'input.indent')
  return true
}

export const indentListItem = (view: EditorView): boolean => shiftListItems(view, 1)
export const outdentListItem = (view: EditorView): boolean => shiftListItems(view, -1)

/** Indents or outdents lines of any kind. In a quote, only the text behind the quote marks moves. */
export function shiftLines(view: EditorView, numbers: number[], direction: Direction): boolean {
  const { state } = view
  if (state.readOnly) return false
  const changes: ChangeSpec[] = []
  for (const number of numbers) {
    const { from, to, text } = state.doc.line(number)
    const run = isInCodeBlock(view, to) ? '' : /^[ \t>]*/.exec(text)![0]
    const quote = run.lastIndexOf('>') + 1
    const point = quote && run[quote] === ' ' ? quote + 1 : quote
    if (direction > 0) {
      changes.push({ from: from + point, insert: indentUnitAt(state, to) })
      continue
    }
    const beforeQuote = run.indexOf('>')
    if (beforeQuote > 0) changes.push({ from, to: from + beforeQuote })
    else {
      const indent = /^[ \t]*/.exec(text.slice(point))![0]
      if (indent)
        changes.push({ from: from + point, to: from + point + levelLength(state, indent, indentUnitAt(state, to)) })
    }
  }
  if (changes.length) dispatchIndent(view, changes, direction > 0 ? 'input.indent' : 'delete.dedent')
  return true
}

export const shiftSelectedLines = (view: EditorView, direction: Direction): boolean =>
  shiftLines(view, selectedLineNumbers(view.state), direction)

/** Moves the cursor to the first word of the line and, if it is already there, to the start of the line. */
export function smartHome(view: EditorView, extend = false): boolean {
  const { state } = view
  const ranges = state.selection.ranges.map(({ anchor, head }) => {
    const line = state.doc.lineAt(head)
    const inCode = isInCodeBlock(view, head, false)
    const prefix = (inCode ? /^[ \t]*/ : /^[ \t]*(?:>\s*)*/).exec(line.text)![0].length
    const marker = inCode ? null : parseListMarker(line.text.slice(prefix))
    const contentFrom = line.from + prefix + (marker?.markerFull.length ?? 0)
    const target = head === contentFrom ? line.from : contentFrom
    return extend ? EditorSelection.range(anchor, target) : EditorSelection.cursor(target)
  })
  const selection = EditorSelection.create(ranges, state.selection.mainIndex)
  view.dispatch({ selection, scrollIntoView: true, userEvent: 'select' })
  return true
}
