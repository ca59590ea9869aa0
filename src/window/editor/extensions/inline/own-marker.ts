import { hiddenRange, isLineRangeRevealed, type LineContext } from '../live-preview/index.ts'

/** A comment that Yorv writes for itself, such as around a transcript. */
const marker = /^<!-- yorv:.*-->$/

export function decorateOwnMarkerLine(line: LineContext): boolean {
  if (!marker.test(line.text)) return false
  const { lineStart: from, lineEnd: to } = line
  if (!isLineRangeRevealed(line, from, to + 1))
    line.decorations.push({ from, to, decoration: hiddenRange, priority: 5 })
  return true
}
