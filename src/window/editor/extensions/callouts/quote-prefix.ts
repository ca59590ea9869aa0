import { dimmedSyntax, hiddenRange, isLineRangeRevealed, type LineContext } from '../live-preview/index.ts'

export function hideQuotePrefix(line: LineContext, length: number) {
  if (!length) return
  const from = line.lineStart
  const to = from + length
  if (isLineRangeRevealed(line, from, line.lineEnd)) {
    line.decorations.push({ from, to, decoration: dimmedSyntax, priority: 5, overlap: true })
  } else line.decorations.push({ from, to, decoration: hiddenRange, priority: 5 })
}
