import { StateEffect, StateField, type EditorState, type Text } from '@codemirror/state'
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view'
import { documentParsed, parsedDocument } from '#editor/dialect/index.ts'
import { analyzeBlocks, hiddenRange } from '../live-preview/index.ts'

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

export const calloutFoldField = StateField.define<CalloutFolds>({
  create: (state) => computeCalloutFolds(state.doc, new Map()),
  update(folds, transaction) {
    const { changes, docChanged, newDoc, newSelection } = transaction
    const toggles = transaction.effects.filter((effect) => effect.is(toggleCalloutFold))
    const isLonger = transaction.effects.some((effect) => effect.is(documentParsed))
    if (!docChanged && !transaction.selection && !toggles.length && !isLonger) return folds

    const overrides = new Map<number, boolean>()
    for (const [from, collapsed] of folds.overrides) overrides.set(changes.mapPos(from, 1), collapsed)
    for (const { value } of toggles) overrides.set(value.from, value.collapsed)
    // Whoever gets into a folded callout, by search or otherwise, has to see it.
    let isOpened = false
    if (transaction.selection && !toggles.length) {
      for (const callout of analyzeBlocks(newDoc, parsedDocument(newDoc)).callouts) {
        if (!callout.fold || overrides.get(callout.from) === false) continue
        if (!newSelection.ranges.some(({ from }) => from > callout.headerTo && from <= callout.to)) continue
        overrides.set(callout.from, false)
        isOpened = true
      }
    }
    if (!docChanged && !toggles.length && !isLonger && !isOpened) return folds
    return computeCalloutFolds(newDoc, overrides)
  },
  provide: (field) => [
    EditorView.decorations.from(field, ({ decorations }) => decorations),
    EditorView.atomicRanges.of((view) => view.state.field(field).decorations),
  ],
})

export const isCalloutCollapsed = (state: EditorState, from: number, byDefault: boolean): boolean =>
  state.field(calloutFoldField, false)?.collapsed.get(from) ?? byDefault
