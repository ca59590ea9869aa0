import { Decoration } from '@codemirror/view'
import { decorateAtxHeadingLine } from '../headings/headings.ts'
import { decorateHorizontalRuleLine } from '../headings/horizontal-rule.ts'
import {
  dimmedSyntax,
  isLineRangeRevealed,
  lineContentFrom,
  type BlockScanState,
  type LineDecorator,
} from '../live-preview/index.ts'
import { decorateListLine } from '../lists/list-line.ts'
import { decorateTaskLine } from '../tasks/task-line.ts'
import { isCalloutCollapsed } from './callout-folds.ts'
import { parseCalloutHeader, parseQuotePrefix } from './callout-header.ts'
import { CalloutHeaderWidget } from './callout-header-widget.ts'
import { canonicalCalloutType } from './callout-types.ts'
import { hideQuotePrefix } from './quote-prefix.ts'

const lineClass = (type: string, part: 'first' | 'body', depth: number) =>
  Decoration.line({
    class: `cm-callout-line cm-callout-line-${part} cm-callout-line-${type}`,
    attributes: { 'data-callout-depth': String(depth) },
  })

export const decorateCalloutHeaderLine: LineDecorator = (line, state, view) => {
  const header = parseCalloutHeader(line.text)
  if (!header) return false
  const { type, depth, fold, title } = header
  const { lineStart: from, lineEnd: to, decorations } = line
  while (state.calloutStack.length && state.calloutStack.at(-1)!.depth >= depth) state.calloutStack.pop()
  state.calloutStack.push({ type, depth })
  state.calloutType = type
  state.inCallout = true

  const look = canonicalCalloutType(type)
  decorations.push({ from, to: from, decoration: lineClass(look, 'first', depth), priority: 10 })
  if (isLineRangeRevealed(line, from, to + 1)) {
    decorations.push({ from, to: from + header.markerEnd, decoration: dimmedSyntax, priority: 5, overlap: true })
    if (title) {
      const decoration = Decoration.mark({ class: `cm-callout-title cm-callout-${look}` })
      decorations.push({ from: from + header.titleFrom, to, decoration, priority: 5, overlap: true })
    }
    return true
  }
  const collapsed = isCalloutCollapsed(view.state, from, fold === '-')
  const widget = new CalloutHeaderWidget(type, title || null, { fold, collapsed })
  decorations.push({ from, to, decoration: Decoration.replace({ widget }), priority: 10 })
  return true
}

function leaveCallouts(state: BlockScanState) {
  state.inCallout = false
  state.calloutType = ''
  state.calloutStack = []
  return false
}

export const decorateCalloutBodyLine: LineDecorator = (line, state, view) => {
  if (!state.inCallout) return false
  const { depth, contentFrom } = parseQuotePrefix(line.text)
  while (state.calloutStack.length && state.calloutStack.at(-1)!.depth > depth) state.calloutStack.pop()
  const innermost = state.calloutStack.at(-1)
  if (!innermost || !depth) return leaveCallouts(state)

  state.calloutType = innermost.type
  const look = canonicalCalloutType(innermost.type)
  const { lineStart: from, lineEnd: to, decorations } = line
  decorations.push({ from, to: from, decoration: lineClass(look, 'body', innermost.depth), priority: 10 })
  hideQuotePrefix(line, contentFrom)
  if (contentFrom === line.text.length) return true
  const content = lineContentFrom(line, contentFrom)
  const decoration = Decoration.mark({ class: `cm-callout cm-callout-${look}` })
  decorations.push({ from: content.lineStart, to, decoration, priority: 3, overlap: true })
  void (
    decorateAtxHeadingLine(content) ||
    decorateHorizontalRuleLine(content) ||
    decorateTaskLine(content, state, view) ||
    decorateListLine(content, state, view)
  )
  return true
}
