import {
  StateEffect,
  StateField,
  type ChangeDesc,
  type EditorSelection,
  type EditorState,
  type Text,
  type Transaction,
} from '@codemirror/state'
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view'
import { documentParsed, parsedDocument } from '#editor/dialect/index.ts'
import { inlineAnalysisField } from '../inline/inline-analysis.ts'
import { analyzeBlocks, analyzeBlocksIn, hiddenRange } from '../live-preview/index.ts'

interface CalloutToggle {
  /** The start of the callout. */
  from: number
  collapsed: boolean
}

export const toggleCalloutFold = StateEffect.define<CalloutToggle>({
  map: ({ from, collapsed }, changes) => ({ from: changes.mapPos(from, 1), collapsed }),
})

export interface CalloutFolds {
  collapsed: ReadonlyMap<number, boolean>
  /** What the user chose, by the callout's start. */
  overrides: ReadonlyMap<number, boolean>
  decorations: DecorationSet
}

export function computeCalloutFolds(doc: Text, chosen: ReadonlyMap<number, boolean>): CalloutFolds {
  const collapsed = new Map<number, boolean>()
  const overrides = new Map<number, boolean>()
  const hidden = []
  let hiddenTo = -1
  for (const callout of analyzeBlocks(doc, parsedDocument(doc)).callouts) {
    if (!callout.fold) continue
    const { from, headerTo, to } = callout
    const override = chosen.get(from)
    if (override !== undefined) overrides.set(from, override)
    const isCollapsed = override ?? callout.fold === '-'
    collapsed.set(from, isCollapsed)
    if (!isCollapsed || to <= headerTo || from < hiddenTo) continue
    hidden.push(hiddenRange.range(headerTo, to))
    hiddenTo = to
  }
  return { collapsed, overrides, decorations: Decoration.set(hidden) }
}

/** Whether an edit came near no callout, so that what is known only moves. */
function isUntouched(folds: CalloutFolds, { state, changes }: Transaction): boolean {
  const { renewed } = state.field(inlineAnalysisField)
  if (!renewed) return false
  const { from, to } = renewed
  for (const start of folds.collapsed.keys()) {
    const now = changes.mapPos(start, 1)
    if (now >= from && now <= to) return false
  }
  return !analyzeBlocksIn(state.doc, parsedDocument(state.doc), from, to).callouts.length
}

const moved = (flags: ReadonlyMap<number, boolean>, changes: ChangeDesc) =>
  new Map(Array.from(flags, ([from, flag]) => [changes.mapPos(from, 1), flag]))

/** Unfolds a callout when the cursor enters it, by a search or because the user writes in its first line. */
function openedAt(folds: CalloutFolds, doc: Text, { ranges }: EditorSelection): CalloutFolds {
  const inside = ranges.filter(({ from }) => {
    let isHidden = false
    folds.decorations.between(from, from, (start, end) => void (isHidden ||= from > start && from <= end))
    return isHidden
  })
  if (!inside.length) return folds
  const overrides = new Map(folds.overrides)
  for (const callout of analyzeBlocks(doc, parsedDocument(doc)).callouts) {
    if (inside.some(({ from }) => from > callout.headerTo && from <= callout.to)) overrides.set(callout.from, false)
  }
  return computeCalloutFolds(doc, overrides)
}

export const calloutFoldField = StateField.define<CalloutFolds>({
  create: (state) => computeCalloutFolds(state.doc, new Map()),
  update(folds, transaction) {
    const { changes, docChanged, newDoc, newSelection } = transaction
    const toggles = transaction.effects.filter((effect) => effect.is(toggleCalloutFold))
    const isLonger = transaction.effects.some((effect) => effect.is(documentParsed))
    if (!docChanged && !transaction.selection && !toggles.length && !isLonger) return folds

    const overrides = moved(folds.overrides, changes)
    for (const { value } of toggles) overrides.set(value.from, value.collapsed)
    let next = folds
    if (toggles.length || isLonger || (docChanged && !isUntouched(folds, transaction))) {
      next = computeCalloutFolds(newDoc, overrides)
    } else if (docChanged && folds.collapsed.size) {
      next = { collapsed: moved(folds.collapsed, changes), overrides, decorations: folds.decorations.map(changes) }
    }
    return transaction.selection && !toggles.length ? openedAt(next, newDoc, newSelection) : next
  },
  provide: (field) => EditorView.decorations.from(field, ({ decorations }) => decorations),
})

/** The cursor jumps over what is folded. */
export const calloutFoldExtension = [
  calloutFoldField,
  EditorView.atomicRanges.of((view) => view.state.field(calloutFoldField).decorations),
]

export const isCalloutCollapsed = (state: EditorState, from: number, byDefault: boolean): boolean =>
  state.field(calloutFoldField, false)?.collapsed.get(from) ?? byDefault
