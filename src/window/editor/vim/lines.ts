import { foldedRanges } from '@codemirror/language'
import type { EditorState, Line } from '@codemirror/state'
import { CodeMirror } from '@replit/codemirror-vim'
import { calloutFoldField } from '../extensions/callouts/callout-folds.ts'
import { hiddenPropertiesEnd } from '../extensions/folding/frontmatter-collapse.ts'

function isFolded(state: EditorState, { from }: Line) {
  if (from < hiddenPropertiesEnd(state)) return true
  let isInside = false
  const look = (start: number, end: number) => void (isInside ||= start < from && from <= end)
  foldedRanges(state).between(from, from, look)
  state.field(calloutFoldField, false)?.decorations.between(from, from, look)
  return isInside
}

/** Returns the number of the last line that is folded away below a line, or of the line itself. Both count from 1. */
export function lastFoldedLine(state: EditorState, number: number): number {
  const { doc } = state
  let last = number
  while (last < doc.lines && isFolded(state, doc.line(last + 1))) last++
  return last
}

/**
 * Lets "j" and "k" count the lines of the note. The vim layer goes by what is on the screen, to step over folded lines.
 * It would also step over tables and everything else that is drawn in one piece, and "dj" would delete all of it.
 */
export function countDrawnLines() {
  const { findPosV } = CodeMirror.prototype
  CodeMirror.prototype.findPosV = function (start, amount, unit, goalColumn) {
    const place = findPosV.call(this, start, amount, unit, goalColumn)
    const direction = Math.sign(amount)
    if (unit !== 'line' || (place.line - start.line - amount) * direction <= 0) return place
    const { state } = this.cm6
    let { line } = start
    for (let count = 0; count < Math.abs(amount) && line !== place.line;)
      if (!isFolded(state, state.doc.line((line += direction) + 1))) count++
    return { line, ch: start.ch }
  }
}
