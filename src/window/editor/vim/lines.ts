import { foldedRanges } from '@codemirror/language'
import type { EditorState, Line } from '@codemirror/state'
import { CodeMirror, Vim } from '@replit/codemirror-vim'
import { calloutFoldField } from '../extensions/callouts/callout-folds.ts'
import { hiddenPropertiesEnd } from '../extensions/folding/frontmatter-collapse.ts'

export type Place = ReturnType<CodeMirror['getCursor']>
export type Motion = Parameters<typeof Vim.defineMotion>[1]

export const place = (line: number, ch: number) => ({ line, ch }) as Place

/**
 * The last line as Vim counts, from 0: the line break that ends a note begins no further line. The editor shows an empty
 * one there, in which the user can write.
 */
export function lastLineOf({ cm6: { state } }: Pick<CodeMirror, 'cm6'>): number {
  const { doc } = state
  const endsInBreak = doc.lines > 1 && !doc.line(doc.lines).length && hiddenPropertiesEnd(state) < doc.length
  return doc.lines - (endsInBreak ? 2 : 1)
}

function isFolded(state: EditorState, { from }: Line) {
  if (from < hiddenPropertiesEnd(state)) return true
  let isInside = false
  const look = (start: number, end: number) => void (isInside ||= start < from && from <= end)
  foldedRanges(state).between(from, from, look)
  state.field(calloutFoldField, false)?.decorations.between(from, from, look)
  return isInside
}

/** Returns the last line that is folded away below a line, or the line itself. Both count from 0. */
export function lastFoldedLine({ cm6: { state } }: Pick<CodeMirror, 'cm6'>, line: number): number {
  const { doc } = state
  let last = line
  while (last + 1 < doc.lines && isFolded(state, doc.line(last + 2))) last++
  return last
}

/** Returns the line below which a line is folded away, or the line itself. */
export function visibleLine({ cm6: { state } }: Pick<CodeMirror, 'cm6'>, line: number): number {
  let visible = line
  while (visible > 0 && isFolded(state, state.doc.line(visible + 1))) visible--
  return visible
}

/** Returns the line that is a number of visible lines away, or the last one on the way there. */
function lineAway(cm: Pick<CodeMirror, 'cm6'>, start: number, lines: number): number {
  const { state } = cm.cm6
  const last = lastLineOf(cm)
  const step = Math.sign(lines)
  let found = start
  for (let left = Math.abs(lines); left > 0; left--) {
    let next = found + step
    while (next >= 0 && next <= last && isFolded(state, state.doc.line(next + 1))) next += step
    if (next < 0 || next > last) break
    found = next
  }
  return found
}

/** Ends a command whose motion leads nowhere. What the user types after "c" is still text. */
export function refuse(args: Parameters<Motion>[2], head: Place, operator?: string | null): Place | null {
  args.inclusive = false
  args.linewise = false
  const { isPlaying } = Vim.getVimGlobalState_().macroModeState
  return operator === 'changeText' && !isPlaying ? head : null
}

/** The vim layer deletes the last line if "dj" or "2dd" finds none below it. */
const toLine =
  (linesOf: (args: Parameters<Motion>[2]) => number): Motion =>
  (cm, head, args, _vim, { operator }) => {
    const lines = linesOf(args)
    const line = lineAway(cm, head.line, lines)
    return lines && line === head.line ? refuse(args, head, operator) : place(line, Infinity)
  }

/**
 * The vim layer goes by what is on the screen, to step over folded lines. It would also step over tables and everything
 * else that is drawn in one piece, and "dj" would delete all of it.
 */
export function countDrawnLines() {
  const { findPosV } = CodeMirror.prototype
  CodeMirror.prototype.findPosV = function (start, amount, unit, goalColumn) {
    const found = findPosV.call(this, start, amount, unit, goalColumn)
    const direction = Math.sign(amount)
    if (unit !== 'line' || (found.line - start.line - amount) * direction <= 0) return found
    return { line: lineAway(this, start.line, amount), ch: start.ch }
  }
  Vim.defineMotion(
    'expandToLine',
    toLine(({ repeat = 1 }) => repeat - 1),
  )
  Vim.defineMotion(
    'selectLines',
    toLine(({ repeat = 1, forward }) => (forward ? repeat : -repeat)),
  )
  const context = { context: 'operatorPending' }
  for (const key of 'jk+-') {
    const options = { forward: 'j+'.includes(key), linewise: true }
    Vim.mapCommand(key, 'motion', 'selectLines', options, context)
  }
  Vim.mapCommand('_', 'motion', 'expandToLine', { linewise: true }, context)
}

/**
 * The vim layer selects the lines that a command is about up to the start of the next one. If that one is folded away, the
 * fold would open, and the command would leave its text behind.
 */
export function keepFoldsClosed() {
  const { setSelections } = CodeMirror.prototype
  CodeMirror.prototype.setSelections = function (ranges, primary) {
    const { state } = this.cm6
    const closed = ranges.map(({ anchor, head }) => {
      const isOfLines = anchor.ch === 0 && head.ch === 0 && anchor.line < head.line && head.line < state.doc.lines
      const opens = isOfLines && isFolded(state, state.doc.line(head.line + 1))
      return { anchor, head: opens ? place(head.line - 1, Infinity) : head }
    })
    setSelections.call(this, closed, primary)
  }
}
