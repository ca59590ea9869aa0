import { Decoration } from '@codemirror/view'
import { isLineRangeRevealed, type LineContext } from '../live-preview/index.ts'

const rule = /^ {0,3}(?:(?:\*[ \t]*){3,}|(?:-[ \t]*){3,}|(?:_[ \t]*){3,})$/
const drawn = Decoration.mark({ class: 'cm-md-hr' })
const revealed = Decoration.mark({ class: 'cm-md-hr cm-md-syntax' })

export function decorateHorizontalRuleLine(line: LineContext): boolean {
  if (!rule.test(line.text)) return false
  const { lineStart: from, lineEnd: to } = line
  const decoration = isLineRangeRevealed(line, from, to) ? revealed : drawn
  line.decorations.push({ from, to, decoration, priority: 5 })
  return true
}
