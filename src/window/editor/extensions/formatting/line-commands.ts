import { EditorSelection, type ChangeSpec, type EditorState, type Line } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { backticksAround } from '#shared/markdown/index.ts'
import { listMarkerText, nextOrderedNumber, parseListMarker, type ListMarker } from '../lists/list-marker.ts'
import { linePrefix, quoteMarks } from '../setup/line-prefix.ts'
import { selectedLineNumbers } from './selected-lines.ts'

function changeLines(view: EditorView, change: (line: Line) => ChangeSpec): boolean {
  const { state } = view
  if (state.readOnly) return false
  const changes = state.changes(selectedLineNumbers(state).map((number) => change(state.doc.line(number))))
  // A cursor at the start of a line goes on behind the new prefix.
  view.dispatch({ changes, selection: state.selection.map(changes, 1), userEvent: 'input.format' })
  return true
}

/**
 * Returns where the marks of a heading are in a line, or where a new heading gets them: behind the marks of a quote, and
 * in place of a list marker. A number stays if words follow it, as in "2. Method".
 */
export function headingRange(text: string): { from: number; to: number; isHeading: boolean } {
  const from = quoteMarks(text).length
  const rest = text.slice(from)
  const marks = /^#{1,6}\s/.exec(rest)?.[0]
  if (marks) return { from, to: from + marks.length, isHeading: true }
  const marker = parseListMarker(rest)
  const words = rest.slice(marker ? marker.indentLen + marker.markerFull.length : 0).trimStart()
  const kept = marker?.isNumbered && words ? rest.trimStart() : words
  return { from, to: text.length - kept.length, isHeading: false }
}

/** 0 for no heading; the level that a line has already takes it away. */
export function setHeadingLevel(view: EditorView, level: number): boolean {
  const marks = '#'.repeat(Math.min(6, Math.max(0, level)))
  const prefix = marks && `${marks} `
  return changeLines(view, (line) => {
    const { from, to, isHeading } = headingRange(line.text)
    if (!prefix && !isHeading) return []
    const insert = line.text.slice(from, to) === prefix ? '' : prefix
    return { from: line.from + from, to: line.from + to, insert }
  })
}

const isSameKind = (a: ListMarker, b: ListMarker) => a.isTask === b.isTask && a.isNumbered === b.isNumbered

/**
 * Adds a mark to the selected lines, or removes it from lines that have it. A list item of another kind changes its
 * kind, and new numbers continue those above. List markers keep the line's indentation and its place in a quote.
 */
export function toggleLinePrefix(view: EditorView, prefix: string): boolean {
  const { doc } = view.state
  const kind = parseListMarker(prefix)
  const isSingle = selectedLineNumbers(view.state).length === 1
  /** The last number by the item's indentation. */
  const numbers = new Map<number, number>()
  return changeLines(view, (line) => {
    if (!kind) {
      if (line.text.startsWith(prefix)) return { from: line.from, to: line.from + prefix.length }
      return { from: line.from, insert: prefix }
    }
    const quote = quoteMarks(line.text).length
    const text = line.text.slice(quote)
    if (!isSingle && !text.trim()) return []
    const marker = parseListMarker(text)
    const indent = marker?.indentLen ?? text.length - text.trimStart().length
    const from = line.from + quote + indent
    const to = from + (marker?.markerFull.length ?? 0)
    if (marker && isSameKind(marker, kind)) return { from, to }
    let insert = prefix
    if (kind.isNumbered) {
      const number = (numbers.get(indent) ?? nextOrderedNumber(doc, line.number, indent) - 1) + 1
      numbers.set(indent, number)
      insert = listMarkerText(kind, number)
    }
    return { from, to, insert }
  })
}

/**
 * Puts the selected text into a block of code. The block gets lines of its own, since a fence behind or before words
 * would turn the rest of the note into code. It stays in its list item or quote.
 */
export function wrapSelectionInCodeFence(view: EditorView): boolean {
  const { state } = view
  if (state.readOnly) return false
  const { doc } = state
  const { from, to: selectedTo } = state.selection.main
  // A selection that ends at the start of a line contains nothing of that line.
  const to = selectedTo > from && doc.lineAt(selectedTo).from === selectedTo ? selectedTo - 1 : selectedTo
  const line = doc.lineAt(from)
  const { indent, marker } = linePrefix(line.text)
  const margin = from === line.from ? '' : indent + ' '.repeat(marker.replace(/\[.\]\s$/u, '').length)
  const isBehindWords = line.text.slice(indent.length + marker.length, from - line.from).trim() !== ''
  const rest = doc.sliceString(to, doc.lineAt(to).to)
  const blanks = rest.length - rest.trimStart().length
  const fence = backticksAround(doc.sliceString(from, to), 3)
  const above = `${isBehindWords ? `\n${margin}` : ''}${fence}\n${margin}`
  const below = `\n${margin}${fence}${rest.trim() ? `\n${margin}` : ''}`
  const start = from + above.length
  view.dispatch({
    changes: [
      { from, insert: above },
      { from: to, to: to + blanks, insert: below },
    ],
    selection: { anchor: start, head: start + to - from },
    scrollIntoView: true,
  })
  return true
}

/** Text right above a rule would turn into a heading, and a table right under a list would belong to it. */
export const isUnderText = ({ doc }: EditorState, line: Line): boolean =>
  line.number > 1 && doc.line(line.number - 1).text.trim() !== ''

/** Sets a block apart that is added behind a line, or on it while it is empty. */
export const breaksBeforeBlock = (state: EditorState, line: Line): string =>
  line.text ? '\n\n' : isUnderText(state, line) ? '\n' : ''

export function insertHorizontalRule(view: EditorView): boolean {
  const { state } = view
  if (state.readOnly) return false
  const line = state.doc.lineAt(state.selection.main.head)
  const insert = `${breaksBeforeBlock(state, line)}---\n\n`
  view.dispatch({
    changes: { from: line.to, insert },
    selection: EditorSelection.cursor(line.to + insert.length),
    scrollIntoView: true,
  })
  return true
}
