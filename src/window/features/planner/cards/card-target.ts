import type { CalendarItem, RecurringSeries, SeriesOccurrence, TimeBlock } from '#core/planner/index.ts'
import type { Spot } from '#core/ui/parts/place.ts'

/** What is typed and chosen for a new item, besides its time. */
export interface TypedItem {
  kind: 'event' | 'task'
  title: string
  tag: string | null
  rule: string | null
}

/** A range that was chosen on the grid, or a day of which only a task is wanted. */
export interface CreateTarget {
  kind: 'create'
  date: string
  start: number
  end: number
  method: 'click' | 'drag'
  anchor: Spot
  as?: 'task'
  noTime?: boolean
  /** What could not be saved before. */
  typed?: TypedItem
}

export interface BlockTarget {
  kind: 'block'
  date: string
  /** The daily note. */
  path: string
  block: TimeBlock
  anchor: Spot
}

export interface OccurrenceTarget {
  kind: 'occurrence'
  occurrence: SeriesOccurrence
  series: RecurringSeries
  /** The note of the recurring blocks. */
  seriesPath: string
  anchor: Spot
  /** The series as a whole, not one of its days. */
  seriesOnly?: true
}

interface EventTarget {
  kind: 'event'
  event: CalendarItem
  anchor: Spot
}

/** What a card shows. */
export type PlannerCardTarget = CreateTarget | BlockTarget | OccurrenceTarget | EventTarget

/** Where the item of a card is after a change; null closes the card. */
export type PlannerCardRetarget =
  | { kind: 'block'; date: string; start: number; title: string }
  | { kind: 'occurrence'; seriesId: string; date: string; seriesOnly: boolean }
  | null

/** The calendar event that a block follows. */
export interface BlockCalendarLink {
  event: CalendarItem | null
  /** The connected calendar has it no longer. */
  missing: boolean
}

/**
 * Loads the planner again, points the card at the item and returns its new target, or null when it is gone. The target
 * is also needed when the card has been closed meanwhile: more changes may be waiting.
 */
export type OnCardChanged = (retarget: PlannerCardRetarget) => Promise<PlannerCardTarget | null>
