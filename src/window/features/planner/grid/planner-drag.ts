import type { SeriesOccurrence, TimeBlock } from '#core/planner/index.ts'
import type { TimedTask } from '#core/tasks/index.ts'
import type { Spot } from '#core/ui/parts/place.ts'
import { clampPlannerValue, PLANNER_SNAP_MINUTES, roundToGrid, snapToGrid } from '../planner-view.ts'

const END_OF_DAY = 1440

type DraggedItem =
  | { kind: 'block'; path: string; block: TimeBlock }
  | { kind: 'occurrence'; occurrence: SeriesOccurrence }
  | { kind: 'task'; entry: TimedTask }

/** What is drawn of an item while it is dragged: its looks, and the key by which the item itself is hidden. */
interface DragLook {
  sourceKey: string
  title: string
  /** The colour triple of the item's type. */
  rgb?: string
  isTask?: boolean
}

interface PressedTime {
  date: string
  startX: number
  startY: number
  /** Whether the pointer has moved far enough for a drag. Otherwise the press is a click. */
  moved: boolean
}

export type PlannerDragState = PressedTime &
  (
    | { mode: 'create'; anchor: number }
    | {
        mode: 'move' | 'resize'
        start: number
        end: number
        /** Minutes from the item's start to the press. */
        offset: number
        /** Whether the item follows a calendar event. It can then be clicked, but not dragged. */
        isLocked: boolean
        item: DraggedItem
        look: DragLook
        rect: Spot
      }
  )

/** Shows where the dragged item would land. Times are minutes of the day. */
export interface PlannerGhost extends Partial<DragLook> {
  mode: PlannerDragState['mode']
  date: string
  start: number
  end: number
  title: string
}

/** Where the pointer is: the day under it, and its height in any shown day. */
export interface PointerPlace {
  date: string | null
  minuteIn(date: string): number
  /** Whether the user sees this minute. The grid is scrolled, so the pointer may be above or below its visible hours. */
  isVisibleIn(date: string): boolean
}

export const createAnchor = (minute: number): number =>
  clampPlannerValue(snapToGrid(minute), 0, END_OF_DAY - PLANNER_SNAP_MINUTES)

export function ghostOf(drag: PlannerDragState, pointer: PointerPlace): PlannerGhost {
  const { mode } = drag
  if (mode === 'create') {
    const { date, anchor } = drag
    const reached = clampPlannerValue(roundToGrid(pointer.minuteIn(date)), 0, END_OF_DAY)
    // The quarter hour pressed first always belongs to the range.
    const end = Math.max(anchor + PLANNER_SNAP_MINUTES, reached)
    return { mode, date, start: Math.min(anchor, reached), end, title: '' }
  }
  const { start, end, look } = drag
  const unmoved = { ...look, mode, date: drag.date, start, end }
  const reached = pointer.minuteIn(drag.date)
  // An item may stand beside the grid, to which less than half a step must not bring it.
  const isSameTime = roundToGrid(reached - start - drag.offset) === 0
  if (mode === 'resize') {
    if (isSameTime) return unmoved
    return { ...unmoved, end: clampPlannerValue(roundToGrid(reached), start + PLANNER_SNAP_MINUTES, END_OF_DAY) }
  }
  const date = pointer.date ?? drag.date
  // Otherwise the item would land at a time that nobody sees.
  if (!pointer.isVisibleIn(date) || (date === drag.date && isSameTime)) return unmoved
  const length = end - start
  const at = clampPlannerValue(roundToGrid(pointer.minuteIn(date) - drag.offset), 0, END_OF_DAY - length)
  return { ...look, mode, date, start: at, end: at + length }
}

/** Returns a range of this length that begins at `start`, or earlier if the day would end before it. */
export function rangeFrom(start: number, length: number): { start: number; end: number } {
  const from = clampPlannerValue(start, 0, END_OF_DAY - length)
  return { start: from, end: from + length }
}
