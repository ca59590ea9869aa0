import type { Line } from '@codemirror/state'
import { Decoration } from '@codemirror/view'
import {
  dimmedSyntax,
  hiddenLinePrefix,
  hiddenRange,
  isLineRangeRevealed,
  type LineContext,
  type SetextHeading,
} from '../live-preview/index.ts'

const headingMarks = [1, 2, 3, 4, 5, 6].map((level) =>
  Decoration.mark({ class: `cm-md-heading cm-md-heading-${level}` }),
)

/**
 * Whether the user is typing dashes below a paragraph. These would turn the paragraph into a heading, but are probably
 * the beginning of a list or a rule.
 */
export const isUnderlineBegun = ({ from, to, text }: Line, { hasFocus, selection }: LineContext): boolean =>
  hasFocus && from <= selection.head && selection.head <= to && /^[\s>]*--?\s*$/.test(text)

export function decorateSetextHeadingLine(line: LineContext, heading: SetextHeading, lineNumber: number): boolean {
  const { lineStart: from, lineEnd: to, decorations } = line
  if (from === to) return true
  if (lineNumber !== heading.underlineLine) {
    decorations.push({ from, to, decoration: headingMarks[heading.level - 1]!, priority: 5, overlap: true })
  } else if (isLineRangeRevealed(line, heading.from, heading.to)) {
    decorations.push({ from, to, decoration: dimmedSyntax, priority: 5, overlap: true })
  } else decorations.push({ from, to, decoration: hiddenRange, priority: 5 })
  return true
}

const headingPrefix = /^ {0,3}(#{1,6})(?:[ \t]+|$)/
const closingSequence = /(?:^|(?<![ \t])[ \t]+)#+[ \t]*$/

export function decorateAtxHeadingLine(line: LineContext): boolean {
  const match = headingPrefix.exec(line.text)
  if (!match) return false
  const { lineStart, lineEnd, decorations } = line
  const revealed = isLineRangeRevealed(line, lineStart, lineEnd)
  const textFrom = lineStart + match[0].length
  const closing = closingSequence.exec(line.text.slice(match[0].length))
  const textTo = closing ? textFrom + closing.index : lineEnd

  const hide = (from: number, to: number, hidden: Decoration) => {
    if (from === to) return
    if (revealed) decorations.push({ from, to, decoration: dimmedSyntax, priority: 5, overlap: true })
    else decorations.push({ from, to, decoration: hidden, priority: 5, atomic: true })
  }
  hide(lineStart, textFrom, hiddenLinePrefix)
  hide(textTo, lineEnd, hiddenRange)
  if (textTo > textFrom) {
    const decoration = headingMarks[match[1]!.length - 1]!
    decorations.push({ from: textFrom, to: textTo, decoration, priority: 5, overlap: true })
  }
  return true
}
