import { StateField, type ChangeDesc, type EditorState, type Range } from '@codemirror/state'
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view'
import { documentParsed } from '#editor/dialect/index.ts'
import { inlineAnalysisField } from '../inline/inline-analysis.ts'
import { analyzeBlocks, isLivePreviewHeld, releasesLivePreviewHold } from '../live-preview/index.ts'
import { findMarkdownTables } from './find-tables.ts'
import { TableWidget } from './table-widget.ts'

interface DrawnTable {
  to: number
  decoration: Decoration
  isUntouched: boolean
}

/** Replaces every table by a grid. `drawn` has those of the version before, by where they begin now. */
export function tableDecorations(state: EditorState, drawn?: ReadonlyMap<number, DrawnTable>): DecorationSet {
  const { doc, readOnly } = state
  const analysis = state.field(inlineAnalysisField)
  const ranges: Range<Decoration>[] = []
  for (const { from, to, prefixes } of findMarkdownTables(doc, analysis.documentTree)) {
    const spans = analysis.spansIn(from, to).filter((span) => span.from < to && span.to > from)
    if (spans.some((span) => span.from <= from || span.to >= to)) continue
    const last = drawn?.get(from)
    const isQuoted = prefixes[1]!.includes('>')
    if (last?.isUntouched && last.to === to && !isQuoted) {
      ranges.push(last.decoration.range(from, to))
      continue
    }
    const callouts = isQuoted ? analyzeBlocks(doc, analysis.documentTree).callouts : []
    const callout = callouts.findLast((one) => one.from < from && one.to >= to) ?? null
    const source = { text: doc.sliceString(from, to), prefixes, readOnly, callout }
    const widget = new TableWidget(source, last?.decoration.spec.widget as TableWidget | undefined)
    ranges.push(Decoration.replace({ widget, block: true }).range(from, to))
  }
  return Decoration.set(ranges)
}

function drawnTables(decorations: DecorationSet, changes: ChangeDesc, isNew: boolean): Map<number, DrawnTable> {
  const drawn = new Map<number, DrawnTable>()
  for (const cursor = decorations.iter(); cursor.value; cursor.next()) {
    const { from, to, value } = cursor
    const isUntouched = !isNew && !changes.touchesRange(from, to)
    drawn.set(changes.mapPos(from, -1), { to: changes.mapPos(to), decoration: value, isUntouched })
  }
  return drawn
}

export const tableDecorationsField = StateField.define<DecorationSet>({
  create: (state) => tableDecorations(state),
  update(decorations, transaction) {
    const { state, startState, changes, docChanged } = transaction
    // The pointer may be down on one of the table's own buttons.
    if (isLivePreviewHeld(state) && !transaction.isUserEvent('input.table')) return decorations.map(changes)
    const isNew = releasesLivePreviewHold([transaction]) || state.readOnly !== startState.readOnly
    const isParsed = transaction.effects.some((effect) => effect.is(documentParsed))
    if (!docChanged && !isNew && !isParsed) return decorations
    return tableDecorations(state, drawnTables(decorations, changes, isNew))
  },
  provide: (field) => EditorView.decorations.from(field),
})
