import { Decoration } from '@codemirror/view'
import { dimmedSyntax, hiddenRange, isLineRangeRevealed, type LineContext } from '../live-preview/index.ts'

export function hideQuotePrefix(line: LineContext, length: number) {
  if (!length) return
  const from = line.lineStart
  const to = from + length
  if (isLineRangeRevealed(line, from, line.lineEnd)) {
    // The marks appear in the margin, so that the words stay where they are.
    const outdented = Decoration.line({ attributes: { style: `--marks: ${length}ch` } })
    line.decorations.push(
      { from, to: from, decoration: outdented, priority: 5 },
      { from, to, decoration: dimmedSyntax, priority: 5, overlap: true },
    )
  } else line.decorations.push({ from, to, decoration: hiddenRange, priority: 5 })
}
