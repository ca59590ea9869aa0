import { DAY_MS } from '#shared/paths/index.ts'
import type { TimelineItem } from './timeline-blocks.ts'

const HOUR = DAY_MS / 24
const FEWEST_DAYS = 3

export interface DateRange {
  min: Date
  max: Date
  days: number
}

/** Adds calendar days, since a day doesn't always have 24 hours. */
export function addDays(date: Date, days: number): Date {
  const moved = new Date(date)
  moved.setDate(moved.getDate() + days)
  return moved
}

/** What the chart shows: a day more than the items need, on both sides. */
export function timelineDateRange(items: readonly TimelineItem[]): DateRange {
  const min = addDays(new Date(Math.min(...items.map(({ start }) => +start))), -1)
  const max = addDays(new Date(Math.max(...items.map(({ end }) => +end))), 1)
  // The hour more that a range in autumn has is no other day.
  const days = Math.ceil((+max - +min - HOUR) / DAY_MS) + 1
  return { min, max, days: Math.max(FEWEST_DAYS, days) }
}

export const formatTimelineDateLabel = (date: Date): string =>
  date.toLocaleDateString('en-US', { month: 'short', day: 'numeric' })

export const rangeLabel = (from: Date, to: Date): string =>
  `${formatTimelineDateLabel(from)} - ${formatTimelineDateLabel(to)}`

export interface Bar {
  /** In per cent of the chart. */
  left: number
  width: number
}

export function barOf({ start, end }: TimelineItem, { min, days }: DateRange): Bar {
  const left = ((+start - +min) / DAY_MS / days) * 100
  const length = Math.max(1, (+end - +start) / DAY_MS + 1)
  return { left: Math.max(0, left), width: Math.min(100 - left, (length / days) * 100) }
}

export function datesOf({ left, width }: Bar, { min, days }: DateRange): { start: Date; end: Date } {
  const at = (percent: number, less = 0) => addDays(min, Math.round((percent / 100) * days - less))
  const start = at(left)
  const end = at(left + width, 1)
  return { start, end: end < start ? start : end }
}

const NARROWEST = 3

/** The bar after one of its ends was pulled by a part of the chart's width. */
export function pullBar({ left, width }: Bar, edge: 'left' | 'right', by: number): Bar {
  if (edge === 'right') return { left, width: Math.min(100 - left, Math.max(NARROWEST, width + by)) }
  const end = left + width
  const start = Math.max(0, Math.min(left + by, end - NARROWEST))
  return { left: start, width: Math.max(NARROWEST, end - start) }
}
