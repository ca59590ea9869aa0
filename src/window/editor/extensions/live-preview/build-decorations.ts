import { Decoration, type EditorView } from '@codemirror/view'
import { parsedDocument, type TextRange } from '#editor/dialect/index.ts'
import { decorateCodeBodyLine, decorateCodeFenceLine, decorateIndentedCodeLine } from '../code-blocks/code-lines.ts'
import { decorateSetextHeadingLine, isUnderlineBegun } from '../headings/headings.ts'
import { decorateInlineSyntax } from '../inline/decorate-inline-syntax.ts'
import { ImageWidget } from '../inline/image-widget.ts'
import { analyzeInlineSpans } from '../inline/inline-analysis.ts'
import { linkResolver } from '../links-and-menus/link-resolver.ts'
import { lineDecorators } from './line-decorators.ts'
import {
  analyzeBlocksIn,
  findCodeBlockForRange,
  keepLeftToRight,
  previewModeFacet,
  withoutOverfull,
  type BlockAnalysis,
  type BlockScanState,
  type LineContext,
  type PendingDecoration,
} from './index.ts'
import { isPositionInCode } from '../setup/code-position.ts'
import { sortDecorations, type SortedDecorations } from './sort-decorations.ts'
import { findTablesIn } from '../tables/find-tables.ts'

/** Lines beside the visible ones that are decorated, too. */
const margin = 20

const metadataLine = Decoration.line({ class: 'cm-frontmatter-line' })
const smallPrint = Decoration.mark({})

/**
 * The editor guesses the height of all that is not drawn from any short line of bare text. Were it one in small print,
 * the note would shrink and grow again under the scroll bar.
 */
function markSmallPrint(from: number, to: number, decorations: PendingDecoration[]) {
  if (from < to) decorations.push({ from, to, decoration: smallPrint, priority: 1, overlap: true })
}

interface LineWindow extends TextRange {
  firstLine: number
  lastLine: number
}

/** The visible lines with their margins; what is folded away between them costs nothing. */
function visibleWindows(view: EditorView): LineWindow[] {
  const { doc } = view.state
  const windows: LineWindow[] = []
  const ranges = view.visibleRanges.length ? view.visibleRanges : [view.viewport]
  for (const range of ranges) {
    const firstLine = Math.max(1, doc.lineAt(range.from).number - margin)
    const lastLine = Math.min(doc.lines, doc.lineAt(range.to).number + margin)
    const last = windows.at(-1)
    if (last && firstLine <= last.lastLine + 1) {
      last.lastLine = Math.max(last.lastLine, lastLine)
      last.to = doc.line(last.lastLine).to
    } else windows.push({ firstLine, lastLine, from: doc.line(firstLine).from, to: doc.line(lastLine).to })
  }
  return windows
}

/** The lines of a range, which ends where the next line begins or with the document. */
function clipped(windows: readonly LineWindow[], { from, to }: TextRange, view: EditorView): LineWindow[] {
  const { doc } = view.state
  const first = doc.lineAt(from).number
  const last = doc.lineAt(to === doc.length ? to : Math.max(from, to - 1)).number
  return windows.flatMap((window) => {
    const firstLine = Math.max(first, window.firstLine)
    const lastLine = Math.min(last, window.lastLine)
    return firstLine > lastLine
      ? []
      : { firstLine, lastLine, from: doc.line(firstLine).from, to: doc.line(lastLine).to }
  })
}

/** What the lines above a window have opened. */
function stateBefore(window: LineWindow, blocks: BlockAnalysis, view: EditorView): BlockScanState {
  const state: BlockScanState = {
    code: null,
    codeLineNumber: 1,
    inCallout: false,
    calloutType: '',
    calloutStack: [],
  }
  const code = findCodeBlockForRange(blocks.codeBlocks, { from: window.from, to: window.from, empty: true })
  if (code && code.openFrom < window.from) {
    state.code = code
    state.codeLineNumber = code.info.startLine + window.firstLine - view.state.doc.lineAt(code.openFrom).number - 1
  }
  for (const { from, to, type, depth } of blocks.callouts) {
    if (from >= window.from) break
    if (to >= window.from) state.calloutStack.push({ type, depth })
  }
  state.inCallout = state.calloutStack.length > 0
  state.calloutType = state.calloutStack.at(-1)?.type ?? ''
  return state
}

/** Returns the decorations of the visible lines, or only of those within a range of whole blocks. */
export function buildLivePreviewDecorations(view: EditorView, within?: TextRange): SortedDecorations {
  const { state } = view
  const { doc, selection } = state
  const previewMode = state.facet(previewModeFacet)
  const hasFocus = view.hasFocus && !previewMode
  const decorations: PendingDecoration[] = []
  const visible = visibleWindows(view)
  const windows = within ? clipped(visible, within, view) : visible
  const tree = parsedDocument(doc, visible.at(-1)!.to)
  const spans = analyzeInlineSpans(doc, tree)
  const isInSpan = (from: number, to: number) => spans.isInSpan(from, to)

  for (const window of windows) {
    const blocks = analyzeBlocksIn(doc, tree, window.from, window.to)
    const activeBlocks = hasFocus
      ? selection.ranges.map((range) => findCodeBlockForRange(blocks.codeBlocks, range))
      : []
    const scan = stateBefore(window, blocks, view)
    for (let number = window.firstLine; number <= window.lastLine; number++) {
      const { from, to, text } = doc.line(number)
      // Read as Markdown, it would be a rule and a heading.
      if (from < spans.findings.metadataEnd) {
        decorations.push({ from, to: from, decoration: metadataLine, priority: 5 })
        markSmallPrint(from, to, decorations)
        continue
      }
      const line: LineContext = {
        lineStart: from,
        lineEnd: to,
        text,
        selection: selection.main,
        selections: selection.ranges,
        hasFocus,
        previewMode,
        decorations,
      }
      const active = activeBlocks.find((block) => block && block.openFrom <= from && from <= block.closeTo) ?? null
      if (decorateCodeFenceLine(line, scan, active, blocks.codeBlocks)) continue
      if (decorateCodeBodyLine(line, scan, active !== null, state)) {
        markSmallPrint(from, to, decorations)
        continue
      }
      if (blocks.isIndentedCodeLine(from)) {
        decorateIndentedCodeLine(line)
        continue
      }
      if (spans.spansIn(from, to).some((span) => span.from <= from && span.to >= to)) continue
      const heading = blocks.setextHeadingAt(from)
      if (heading && !isUnderlineBegun(doc.line(heading.underlineLine), line))
        decorateSetextHeadingLine(line, heading, number)
      else lineDecorators.some((decorate) => decorate(line, scan, view))
    }
    for (const { kind, from, to } of spans.spansIn(window.from, window.to)) {
      if (kind === 'math' && from >= window.from && to <= window.to) keepLeftToRight(doc, from, to, decorations)
    }
    const part = spans.maskedPart(window.from, window.to)
    decorateInlineSyntax({
      doc,
      tree: part.tree,
      offset: part.from,
      from: window.from,
      to: window.to,
      selections: selection.ranges,
      hasFocus,
      previewMode,
      resolveLink: state.facet(linkResolver),
      isInSpan,
      linkReference: (label) => spans.linkReferences.get(label),
      decorations,
    })
  }

  // A table is drawn as a whole, by a layer of its own.
  const tables = windows
    .flatMap(({ from, to }) => findTablesIn(doc, tree, from, to))
    .filter(({ from, to }) => !isInSpan(from, to))
  const drawn = withoutOverfull(decorations, doc).filter(
    // Comments and footnotes may end in the middle of code. Nothing that stands in code may load anything.
    ({ from, decoration }) => !(decoration.spec.widget instanceof ImageWidget && isPositionInCode(view, from, 1)),
  )
  if (!tables.length) return sortDecorations(drawn)
  const isInTable = ({ from, to }: PendingDecoration) =>
    from < to && tables.some((table) => from < table.to && to > table.from)
  return sortDecorations(drawn.filter((decoration) => !isInTable(decoration)))
}
