import { completionStatus } from '@codemirror/autocomplete'
import { foldedRanges, unfoldEffect } from '@codemirror/language'
import { EditorSelection, EditorState, Prec, type SelectionRange, type StateEffect } from '@codemirror/state'
import { keymap, type EditorView } from '@codemirror/view'
import type { TextRange } from '#editor/dialect/index.ts'
import { foldEndingAt } from './folded-lines.ts'

/** Moves a selection that would begin or end directly behind a folded range. */
function besideFold(state: EditorState, range: SelectionRange, isPointer: boolean): SelectionRange {
  const { doc, selection } = state
  const startsInLine = ({ from }: TextRange, position: number) => position <= from && position >= doc.lineAt(from).from
  const fold = foldEndingAt(state, range.head)
  if (range.empty) {
    if (!fold) return range
    // The end of the note stays reachable, even behind a folded range.
    if (fold.to === doc.length && !isPointer && !startsInLine(fold, selection.main.head)) return range
    return EditorSelection.cursor(fold.from)
  }
  if (range.from === 0 && range.to === doc.length) return range
  if (fold && startsInLine(fold, range.anchor)) return EditorSelection.range(range.anchor, fold.from)
  const behind = foldEndingAt(state, range.anchor)
  return behind && startsInLine(behind, range.head) ? EditorSelection.range(behind.from, range.head) : range
}

/**
 * Keeps the cursor before the dots of a folded range. Behind them, typed words would land at the end of the hidden
 * text, and a user who selects the line and types would delete that text.
 */
const staysBeforeFolds = EditorState.transactionFilter.of((transaction) => {
  const { startState, selection, docChanged } = transaction
  if (!selection || docChanged || !foldedRanges(startState).size) return transaction
  const isPointer = transaction.isUserEvent('select.pointer')
  const ranges = selection.ranges.map((range) => besideFold(startState, range, isPointer))
  if (ranges.every((range, index) => range === selection.ranges[index])) return transaction
  return [transaction, { selection: EditorSelection.create(ranges, selection.mainIndex), sequential: true }]
})

/**
 * Unfolds a heading's section when the user begins a new line below the heading, since the line belongs to this
 * section.
 */
const opensForNewLine = EditorState.transactionExtender.of(({ startState, changes, docChanged }) => {
  const folded = foldedRanges(startState)
  if (!docChanged || !folded.size) return null
  const effects: StateEffect<TextRange>[] = []
  changes.iterChanges((start, _end, _from, _to, inserted) => {
    if (inserted.lines === 1) return
    folded.between(start, start, (from, to) => {
      if (from === start) effects.push(unfoldEffect.of({ from: changes.mapPos(from, 1), to: changes.mapPos(to, -1) }))
    })
  })
  return effects.length ? { effects } : null
})

/** Moves the cursor down from a folded line. The editor itself finds no line below the dots. */
const goBelow = (extend: boolean) => (view: EditorView) => {
  if (completionStatus(view.state)) return false
  const { selection, doc } = view.state
  const { main, ranges } = selection
  let end = -1
  foldedRanges(view.state).between(main.head, main.head, (from, to) => {
    if (from === main.head) end = Math.max(end, to)
  })
  if (end < 0 || end === doc.length || ranges.length > 1 || (!extend && !main.empty)) return false
  const page = view.contentDOM.getBoundingClientRect()
  const goal = main.goalColumn ?? (view.coordsAtPos(main.head)?.left ?? page.left) - page.left
  const y = view.documentTop + view.lineBlockAt(end + 1).top + view.defaultLineHeight / 2
  const head = view.posAtCoords({ x: page.left + goal, y }, false)
  const range = EditorSelection.range(extend ? main.anchor : head, head, goal)
  view.dispatch({ selection: EditorSelection.create([range]), scrollIntoView: true, userEvent: 'select' })
  return true
}

export const besideFolds = [
  staysBeforeFolds,
  opensForNewLine,
  // This has to run before the keys that skip hidden marks.
  Prec.highest(keymap.of([{ key: 'ArrowDown', run: goBelow(false), shift: goBelow(true) }])),
]
