import { Decoration } from '@codemirror/view'
import { parseStandaloneImage } from '#editor/dialect/index.ts'
import { ImageWidget } from '../inline/image-widget.ts'
import { dimmedSyntax, isLineRangeRevealed, type LineContext } from '../live-preview/index.ts'

const label = Decoration.mark({ class: 'cm-md-image' })

/** A line that holds one image and nothing else. */
export function decorateImageLine(line: LineContext): boolean {
  const image = parseStandaloneImage(line.text)
  if (!image) return false
  const { lineStart, lineEnd, decorations } = line
  if (!isLineRangeRevealed(line, lineStart, lineEnd)) {
    const decoration = Decoration.replace({ widget: new ImageWidget(image.alt, image.url, image.title) })
    decorations.push({ from: lineStart, to: lineEnd, decoration, priority: 5 })
    return true
  }
  const mark = (from: number, to: number, decoration: Decoration) => {
    if (from < to)
      decorations.push({ from: lineStart + from, to: lineStart + to, decoration, priority: 5, overlap: true })
  }
  mark(image.from, image.labelFrom, dimmedSyntax)
  mark(image.labelFrom, image.labelTo, label)
  mark(image.labelTo, image.to, dimmedSyntax)
  return true
}
