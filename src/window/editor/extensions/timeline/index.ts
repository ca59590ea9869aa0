import { StateField, type EditorState, type Extension, type Range, type Transaction } from '@codemirror/state'
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view'
import { isLivePreviewHeld, releasesLivePreviewHold } from '../live-preview/index.ts'
import { findTimelineBlocks } from './timeline-blocks.ts'
import { setTimelineEditing, setTimelineZoom, timelineBlockId, timelineViewStateField, viewOf } from './timeline-state.ts'
import { TimelineDoneButtonWidget, TimelineWidget } from './timeline-widget.ts'

function buildTimelineDecorations(state: EditorState): DecorationSet {
  const views = state.field(timelineViewStateField)
  const ranges: Range<Decoration>[] = findTimelineBlocks(state.doc).map((block) => {
    const blockId = timelineBlockId(block)
    const { zoomLevel, isEditing } = viewOf(views, blockId)
    return isEditing
      ? Decoration.widget({ widget: new TimelineDoneButtonWidget(blockId), block: true, side: -1 }).range(block.from)
      : Decoration.replace({ widget: new TimelineWidget(block, zoomLevel), block: true }).range(block.from, block.to)
  })
  return Decoration.set(ranges)
}

/** A note without timelines gets one only by a line with colons, so no other key costs a look at all of its text. */
function mayHaveTimelines({ changes, newDoc }: Transaction): boolean {
  let found = false
  changes.iterChangedRanges((_fromA, _toA, fromB, toB) => {
    found ||= newDoc.sliceString(newDoc.lineAt(fromB).from, newDoc.lineAt(toB).to).includes(':::')
  })
  return found
}

const timelineDecorationsField = StateField.define<DecorationSet>({
  create: buildTimelineDecorations,
  update(decorations, transaction) {
    const { state, startState, changes, docChanged, effects } = transaction
    if (isLivePreviewHeld(state)) return decorations.map(changes)
    const isReleased = releasesLivePreviewHold([transaction])
    const isViewed = effects.some((effect) => effect.is(setTimelineZoom) || effect.is(setTimelineEditing))
    if (!isReleased && !isViewed && !docChanged) return decorations
    const hadNone = !decorations.size && !isLivePreviewHeld(startState)
    return hadNone && !mayHaveTimelines(transaction) ? decorations : buildTimelineDecorations(state)
  },
  provide: (field) => EditorView.decorations.from(field),
})

/** Draws ":::timeline" blocks as charts whose bars can be pulled. */
export const timelineExtension = (): Extension => [timelineViewStateField, timelineDecorationsField]
