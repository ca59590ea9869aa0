import { EditorSelection } from '@codemirror/state'
import { Decoration, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view'
import { documentParsed } from '#editor/dialect/index.ts'
import { buildLivePreviewDecorations } from './build-decorations.ts'
import { toggleCalloutFold } from './callouts/callout-folds.ts'
import { forceLivePreviewRefresh, isLivePreviewHeld, releasesLivePreviewHold } from './live-preview/index.ts'
import { snapSelectionToRevealSides } from './live-preview/snap-selection.ts'
import type { SortedDecorations } from './live-preview/sort-decorations.ts'

const isRefreshed = ({ transactions }: ViewUpdate) =>
  transactions.some(
    ({ effects, reconfigured }) =>
      reconfigured ||
      effects.some(
        (effect) => effect.is(forceLivePreviewRefresh) || effect.is(toggleCalloutFold) || effect.is(documentParsed),
      ),
  )

class LivePreview {
  shown: SortedDecorations
  readonly #noteNames: (() => ReadonlySet<string>) | undefined
  #isDestroyed = false

  constructor(view: EditorView, noteNames?: () => ReadonlySet<string>) {
    this.#noteNames = noteNames
    this.shown = this.#build(view)
  }

  #build(view: EditorView) {
    return buildLivePreviewDecorations(view, this.#noteNames?.())
  }

  update(update: ViewUpdate) {
    const { view, state, docChanged, selectionSet, changes } = update
    if (isLivePreviewHeld(state)) {
      const { decorations, atomic } = this.shown
      if (docChanged) this.shown = { decorations: decorations.map(changes), atomic: atomic.map(changes) }
      return
    }
    const isReleased = releasesLivePreviewHold(update.transactions)
    if (!docChanged && (selectionSet || isReleased)) this.#snap(update)
    const isStale = docChanged || update.focusChanged || update.viewportChanged || isReleased || isRefreshed(update)
    if (isStale || (selectionSet && view.hasFocus)) this.shown = this.#build(view)
  }

  #snap({ view, state, startState, selectionSet, transactions }: ViewUpdate) {
    const snapped = snapSelectionToRevealSides(state.selection, state.doc, this.shown.decorations)
    const isByKey = selectionSet && !transactions.some((transaction) => transaction.isUserEvent('select.pointer'))
    // An arrow key that leads into formatted text must not be sent back to where it came from.
    const ranges = snapped.ranges.map((range, index) => {
      const before = startState.selection.ranges[index]
      return isByKey && before && range.eq(before) ? state.selection.ranges[index]! : range
    })
    const selection = EditorSelection.create(ranges, snapped.mainIndex)
    if (selection.eq(state.selection)) return
    queueMicrotask(() => {
      if (!this.#isDestroyed && view.state === state) view.dispatch({ selection })
    })
  }

  destroy() {
    this.#isDestroyed = true
  }
}

/** Hides what the cursor is not near, and gives the rest the look of a finished note. */
export const livePreviewPlugin = (noteNames?: () => ReadonlySet<string>) =>
  ViewPlugin.define((view) => new LivePreview(view, noteNames), {
    decorations: ({ shown }) => shown.decorations,
    provide: (plugin) =>
      EditorView.atomicRanges.of((view) => view.plugin(plugin)?.shown.atomic ?? Decoration.none),
  })
