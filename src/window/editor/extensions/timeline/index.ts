import { EditorState, StateField, type Extension, type Range, type Text, type Transaction } from '@codemirror/state'
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view'
import {
  findDrawnBlock,
  isLivePreviewHeld,
  releasesLivePreviewHold,
  stepOver,
  writeBeside,
} from '../live-preview/index.ts'
import { findTimelineBlocks } from './timeline-blocks.ts'
import {
  setTimelineEditing,
  setTimelineZoom,
  timelineBlockId,
  timelineViewStateField,
  viewOf,
} from './timeline-state.ts'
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

/** Timelines begin and end with colons and are known by their lines, so hardly any key costs a look at all of the text. */
function mayChangeTimelines(
  decorations: DecorationSet,
  { changes, startState: { doc }, newDoc }: Transaction,
): boolean {
  const hasColons = (text: Text, from: number, to: number) =>
    text.sliceString(text.lineAt(from).from, text.lineAt(to).to).includes(':::')
  let found = decorations.size > 0 && doc.lines !== newDoc.lines
  changes.iterChangedRanges((fromA, toA, fromB, toB) => {
    found ||= hasColons(newDoc, fromB, toB) || (decorations.size > 0 && hasColons(doc, fromA, toA))
    decorations.between(fromA, toA, () => void (found = true))
  })
  return found
}

const timelineDecorationsField = StateField.define<DecorationSet>({
  create: buildTimelineDecorations,
  update(decorations, transaction) {
    const { state, changes, docChanged, effects } = transaction
    if (isLivePreviewHeld(state)) return decorations.map(changes)
    const isReleased = releasesLivePreviewHold([transaction])
    const isViewed = effects.some((effect) => effect.is(setTimelineZoom) || effect.is(setTimelineEditing))
    if (isReleased || isViewed) return buildTimelineDecorations(state)
    if (!docChanged) return decorations
    return mayChangeTimelines(decorations, transaction) ? buildTimelineDecorations(state) : decorations.map(changes)
  },
  provide: (field) => EditorView.decorations.from(field),
})

const drawnCharts = (state: EditorState) => state.field(timelineDecorationsField)

/** Words typed at the edge of a chart get a line of their own. */
function besideChart(state: EditorState, position: number): [before: string, after: string] | null {
  const chart = findDrawnBlock(
    drawnCharts(state),
    position,
    position,
    ({ from, to }) => from === position || to === position,
  )
  return chart && (chart.from === position ? ['', '\n'] : ['\n', ''])
}

/** What the search finds in a chart has to be seen: it shows its text. */
const editWhereFound = EditorState.transactionExtender.of((transaction) => {
  if (!transaction.isUserEvent('select.search')) return null
  const { startState, newSelection } = transaction
  const { from, to } = newSelection.main
  const chart = findDrawnBlock(drawnCharts(startState), from, to, (block) => block.from < to && from < block.to)
  if (!chart) return null
  const blockId = timelineBlockId({ lineNumber: startState.doc.lineAt(chart.from).number })
  return { effects: setTimelineEditing.of({ blockId, editing: true }) }
})

/** Draws ":::timeline" blocks as charts whose bars can be pulled. */
export const timelineExtension = (): Extension => [
  timelineViewStateField,
  timelineDecorationsField,
  stepOver(drawnCharts),
  writeBeside(besideChart),
  editWhereFound,
]
