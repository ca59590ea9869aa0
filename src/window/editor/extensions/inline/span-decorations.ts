import { StateField, type EditorState, type Range, type SelectionRange } from '@codemirror/state'
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view'
import { documentParsed, findBlockNodes, parsedDocument, readAlong, type TextRange } from '#editor/dialect/index.ts'
import {
  editorFocus,
  editorFocusField,
  hiddenRange,
  isLivePreviewHeld,
  previewModeFacet,
  rangeTouchesSelection,
  releasesLivePreviewHold,
  strictLineBreaksFacet,
  withoutOverfull,
} from '../live-preview/index.ts'
import type { InlineSpan } from './find-spans.ts'
import { analyzeInlineSpans, inlineAnalysisField, type InlineAnalysis } from './inline-analysis.ts'
import { findBlockIds, findSoftLineBreaks, multilineCode } from './preview-ranges.ts'
import { InlineCodeWidget, SoftBreakWidget } from './small-widgets.ts'
import { FootnoteWidget, InlineHtmlWidget, MathWidget } from './span-widgets.ts'

const commentMark = Decoration.mark({ class: 'cm-md-comment' })
const footnoteLabel = Decoration.mark({ class: 'cm-footnote-label' })
const softBreak = Decoration.replace({ widget: new SoftBreakWidget() })

function isRevealed(state: EditorState, { from, to, kind, display }: InlineSpan): boolean {
  // A block of HTML has no closing mark: what is typed at its end becomes a part of it.
  const end = kind === 'html' && display ? to + 1 : to
  return (
    state.field(editorFocusField) && state.selection.ranges.some((range) => rangeTouchesSelection(from, end, range))
  )
}

/** How a span looks while the note is written. */
function decorateSpan(span: InlineSpan, revealed: boolean): Range<Decoration>[] {
  const { from, to, kind, content, display } = span
  if (from >= to) return []
  if (kind === 'comment') return [commentMark.range(from, to)]
  if (revealed) return []
  if (kind === 'math') return [Decoration.replace({ widget: new MathWidget(content, display) }).range(from, to)]
  if (kind === 'html') {
    return [Decoration.replace({ widget: new InlineHtmlWidget(content, display, false) }).range(from, to)]
  }
  if (kind !== 'definition') return []
  const labelTo = span.labelFrom + span.label.length
  return [
    hiddenRange.range(from, span.labelFrom),
    footnoteLabel.range(span.labelFrom, labelTo),
    hiddenRange.range(labelTo, labelTo + 2),
  ]
}

/** The finished note: numbered footnotes with a list at the end, and nothing that only the source needs. */
function buildPreview(state: EditorState): DecorationSet {
  const analysis = analyzeInlineSpans(state.doc, parsedDocument(state.doc))
  const ranges: Range<Decoration>[] = []
  const hide = ({ from, to }: TextRange) => {
    if (from < to) ranges.push(hiddenRange.range(from, to))
  }
  findBlockNodes(analysis.tree, 'LinkReference').forEach(hide)
  findBlockIds(analysis).forEach(hide)
  if (state.facet(strictLineBreaksFacet)) {
    for (const { from, to } of findSoftLineBreaks(analysis)) ranges.push(softBreak.range(from, to))
  }
  for (const { from, to, content } of multilineCode(analysis)) {
    ranges.push(Decoration.replace({ widget: new InlineCodeWidget(content) }).range(from, to))
  }
  const notes = new Map<string, { number: number; content: string }>()
  for (const span of withoutOverfull(analysis.spans, state.doc)) {
    const { from, to, kind, content, display } = span
    if (kind === 'comment' || kind === 'definition') hide(span)
    else if (kind === 'math' || kind === 'html') {
      const widget = kind === 'math' ? new MathWidget(content, display) : new InlineHtmlWidget(content, display, true)
      ranges.push(Decoration.replace({ widget }).range(from, to))
    } else {
      const key = kind === 'footnote' ? span.label : `inline-${from}`
      let note = notes.get(key)
      if (!note) {
        const text = kind === 'footnote' ? analysis.definitions.get(span.label)!.content : content
        notes.set(key, (note = { number: notes.size + 1, content: text }))
      }
      ranges.push(Decoration.replace({ widget: new FootnoteWidget(note.number, note.content, false) }).range(from, to))
    }
  }
  for (const { number, content } of notes.values()) {
    const widget = new FootnoteWidget(number, content, true)
    ranges.push(Decoration.widget({ widget, side: 1000 + number, block: true }).range(state.doc.length))
  }
  return Decoration.set(ranges, true)
}

function decorateSpans(state: EditorState, analysis: InlineAnalysis, spans: readonly InlineSpan[]) {
  const countBefore = (lineStart: number, from: number) =>
    analysis.spansIn(lineStart, from).filter((span) => span.from >= lineStart && span.from < from).length
  return withoutOverfull(spans, state.doc, countBefore).flatMap((span) => decorateSpan(span, isRevealed(state, span)))
}

export function buildSpanDecorations(state: EditorState): DecorationSet {
  if (state.facet(previewModeFacet)) return buildPreview(state)
  const analysis = analyzeInlineSpans(state.doc, parsedDocument(state.doc))
  return Decoration.set(decorateSpans(state, analysis, analysis.spans), true)
}

/** Draws the spans of some ranges anew and leaves all others as they are. */
function renew(decorations: DecorationSet, state: EditorState, analysis: InlineAnalysis, ranges: TextRange[]) {
  for (const { from, to } of ranges) {
    const spans = analysis.spansIn(from, to)
    const isOld = (start: number, end: number) =>
      (start <= to && end >= from) || spans.some((span) => start >= span.from && end <= span.to)
    decorations = decorations.update({
      filterFrom: Math.min(from, spans[0]?.from ?? from),
      filterTo: Math.max(to, spans.at(-1)?.to ?? to),
      filter: (start, end) => !isOld(start, end),
      add: decorateSpans(state, analysis, spans),
      sort: true,
    })
  }
  return decorations
}

const rangeOf = ({ from, to }: SelectionRange): TextRange => ({ from, to })

export const spanDecorationsField = StateField.define<DecorationSet>({
  create: buildSpanDecorations,
  update(decorations, transaction) {
    const { state, startState, changes, docChanged } = transaction
    const analysis = state.field(inlineAnalysisField)
    if (isLivePreviewHeld(state)) return decorations.map(changes)
    const preview = state.facet(previewModeFacet)
    const focused = state.field(editorFocusField)
    const isNew =
      transaction.reconfigured ||
      preview !== startState.facet(previewModeFacet) ||
      releasesLivePreviewHold([transaction]) ||
      transaction.effects.some((effect) => effect.is(documentParsed)) ||
      (docChanged && (preview || !analysis.renewed))
    if (isNew) return buildSpanDecorations(state)
    const focusChanged = focused !== startState.field(editorFocusField)
    if (preview || !(docChanged || transaction.selection || focusChanged)) return decorations

    const touched = [...startState.selection.map(changes).ranges, ...state.selection.ranges].map(rangeOf)
    if (docChanged) touched.push(analysis.renewed!)
    return renew(docChanged ? decorations.map(changes) : decorations, state, analysis, touched)
  },
  provide: (field) => EditorView.decorations.from(field),
})

export const spanDecorations = [
  editorFocus,
  inlineAnalysisField,
  spanDecorationsField,
  readAlong.of(analyzeInlineSpans),
]
