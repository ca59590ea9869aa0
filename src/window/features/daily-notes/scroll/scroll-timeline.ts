import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { DAY_MS, daysBetween, todayDateString } from '#shared/paths/index.ts'

/** How many days are added when an end is near. */
export const SCROLL_GROW_STEP = 8
const AFTER_OPEN = 4

/** The shown entries, from `start` up to but not including `end`. */
export interface ScrollWindow {
  start: number
  end: number
}

export type TimelineItem =
  | { type: 'entry'; entry: DailyNoteEntry }
  | { type: 'gap'; count: number; startDate: string; endDate: string; label: string }

export const sortEntriesByDate = (entries: readonly DailyNoteEntry[]): DailyNoteEntry[] =>
  entries.toSorted((one, other) => (one.date < other.date ? -1 : one.date > other.date ? 1 : 0))

/** Around a note, or around the newest one. */
export function scrollWindowAround(entries: readonly DailyNoteEntry[], path: string): ScrollWindow {
  const found = entries.findIndex((entry) => entry.path === path)
  const at = found < 0 ? entries.length - 1 : found
  return {
    start: Math.max(0, at - SCROLL_GROW_STEP),
    end: Math.min(entries.length, at + AFTER_OPEN + 1),
  }
}

// In UTC every day is as long as the next.
const utcDayNumber = (date: string): number => Date.parse(date) / DAY_MS
const addUtcDays = (date: string, days: number): string =>
  new Date((utcDayNumber(date) + days) * DAY_MS).toISOString().slice(0, 10)

const shortDay = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric', timeZone: 'UTC' })
const formatScrollDateLabel = (date: string): string => shortDay.format(new Date(date))

/** The entries with a mark between them wherever days are missing. */
export function buildScrollTimeline(entries: readonly DailyNoteEntry[]): TimelineItem[] {
  return entries.flatMap((entry, at): TimelineItem[] => {
    const item: TimelineItem = { type: 'entry', entry }
    const before = entries[at - 1]
    const count = before ? utcDayNumber(entry.date) - utcDayNumber(before.date) - 1 : 0
    if (!before || count < 1) return [item]
    const [startDate, endDate] = [addUtcDays(before.date, 1), addUtcDays(entry.date, -1)]
    const first = formatScrollDateLabel(startDate)
    const label =
      count === 1
        ? `1 day without an entry - ${first}`
        : `${count} days without an entry - ${first} to ${formatScrollDateLabel(endDate)}`
    return [{ type: 'gap', count, startDate, endDate, label }, item]
  })
}

export function scrollDayLabel({ date, dateLabel }: DailyNoteEntry, today = todayDateString()): string {
  if (date === today) return 'Today'
  return daysBetween(date, today) === 1 ? 'Yesterday' : dateLabel.split(',', 1)[0]!
}
