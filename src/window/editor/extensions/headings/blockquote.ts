import { Decoration } from '@codemirror/view'
import { parseQuotePrefix } from '../callouts/callout-header.ts'
import { hideQuotePrefix } from '../callouts/quote-prefix.ts'
import { lineContentFrom, type LineDecorator } from '../live-preview/index.ts'
import { decorateListLine } from '../lists/list-line.ts'
import { decorateAtxHeadingLine } from './headings.ts'
import { decorateHorizontalRuleLine } from './horizontal-rule.ts'

export const decorateBlockquoteLine: LineDecorator = (line, state, view) => {
  const { depth, contentFrom } = parseQuotePrefix(line.text)
  if (!depth || state.inCallout) return false
  hideQuotePrefix(line, contentFrom)
  const style = `--quote-depth: ${depth}`
  const indented = Decoration.line({ class: 'cm-md-quote-line', attributes: { style } })
  line.decorations.push({ from: line.lineStart, to: line.lineStart, decoration: indented, priority: 5 })
  if (contentFrom === line.text.length) return true
  const decoration = Decoration.mark({ class: 'cm-md-blockquote', attributes: { 'data-quote-depth': String(depth) } })
  const content = lineContentFrom(line, contentFrom)
  line.decorations.push({ from: content.lineStart, to: line.lineEnd, decoration, priority: 3, overlap: true })
  void (
    decorateAtxHeadingLine(content) ||
    decorateListLine(content, state, view) ||
    decorateHorizontalRuleLine(content)
  )
  return true
}
