import { StateEffect, StateField } from '@codemirror/state'

interface TimelineView {
  /** A place in TIMELINE_ZOOM_LEVELS. */
  zoomLevel: number
  /** The block shows its text. */
  isEditing: boolean
}

const initial: TimelineView = { zoomLevel: 0, isEditing: false }

export const setTimelineZoom = StateEffect.define<{ blockId: string; zoomLevel: number }>()
export const setTimelineEditing = StateEffect.define<{ blockId: string; editing: boolean }>()

export const timelineBlockId = ({ lineNumber }: { lineNumber: number }): string => `timeline-${lineNumber}`

export const viewOf = (views: ReadonlyMap<string, TimelineView>, blockId: string): TimelineView =>
  views.get(blockId) ?? initial

/** How each timeline is looked at; as long as the editor lives. */
export const timelineViewStateField = StateField.define<ReadonlyMap<string, TimelineView>>({
  create: () => new Map(),
  update(views, transaction) {
    let next = views
    const change = (blockId: string, changed: Partial<TimelineView>) =>
      (next = new Map(next).set(blockId, { ...viewOf(next, blockId), ...changed }))
    for (const effect of transaction.effects) {
      if (effect.is(setTimelineZoom)) change(effect.value.blockId, { zoomLevel: effect.value.zoomLevel })
      if (effect.is(setTimelineEditing)) change(effect.value.blockId, { isEditing: effect.value.editing })
    }
    return next
  },
})
