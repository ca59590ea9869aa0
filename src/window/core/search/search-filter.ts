import { DAY_MS } from '#shared/paths/index.ts'
import type { NoteDates, NoteFilter } from '#shared/search/index.ts'
import { noteLifecycleBucket } from '../note-files/lifecycle-buckets.ts'
import type { LifecycleOverride, NoteRecord } from '../note-files/note-records.ts'

export type SearchLens = 'all' | LifecycleOverride
export type SearchTime = 'any' | 'today' | 'week' | 'month' | 'quarter' | 'stale'

export interface SearchFilter {
  lens: SearchLens
  time: SearchTime
  /** The date that the time is about. */
  field: 'modified' | 'created'
}

export const DEFAULT_SEARCH_FILTER: Readonly<SearchFilter> = Object.freeze({
  lens: 'all',
  time: 'any',
  field: 'modified',
})

interface FilterOption<Value> {
  value: Value
  label: string
  /** In the summary of a filter. */
  short: string
  title: string
}

export const LIFECYCLE_LENS_OPTIONS: readonly FilterOption<SearchLens>[] = [
  { value: 'all', label: 'All notes', short: 'any', title: 'Notes in any lifecycle bucket' },
  { value: 'inbox', label: 'Inbox', short: 'inbox', title: 'Unprocessed captures' },
  { value: 'active', label: 'Active', short: 'active', title: 'Worked on recently' },
  { value: 'idle', label: 'Background', short: 'background', title: 'Untouched for a while' },
]

export const SEARCH_TIME_OPTIONS: readonly FilterOption<SearchTime>[] = [
  { value: 'any', label: 'Any time', short: 'any', title: 'No time limit' },
  { value: 'today', label: 'Today', short: 'today', title: 'Since midnight' },
  { value: 'week', label: '7 days', short: '7d', title: 'Last 7 days' },
  { value: 'month', label: '30 days', short: '30d', title: 'Last 30 days' },
  { value: 'quarter', label: '90 days', short: '90d', title: 'Last 90 days' },
  { value: 'stale', label: 'Older', short: '90d+', title: 'Older than 90 days (the forgotten pile)' },
]

const labelsOf = <Value extends string>(options: readonly FilterOption<Value>[]) =>
  Object.fromEntries(options.map(({ value, label }) => [value, label])) as Record<Value, string>

export const SEARCH_LENS_LABELS = labelsOf(LIFECYCLE_LENS_OPTIONS)
export const SEARCH_TIME_LABELS = labelsOf(SEARCH_TIME_OPTIONS)

const DAYS = { week: 7, month: 30, quarter: 90, stale: 90 }

type FilteredNote = Pick<NoteRecord, 'created' | 'modified' | 'lifecycle_override' | 'quick_capture' | 'activated'>

/** The dates that a filter asks for at a given moment. */
function datesOf({ time, field }: SearchFilter, now: number): NoteDates | undefined {
  if (time === 'any') return undefined
  const start = time === 'today' ? new Date(now).setHours(0, 0, 0, 0) : now - DAYS[time] * DAY_MS
  return time === 'stale' ? { field, before: start } : { field, from: start }
}

/** The same filter for searches of the index. */
export const noteFilterOf = (filter: SearchFilter, idleAfterDays = 5): NoteFilter => ({
  bucket: filter.lens === 'all' ? undefined : filter.lens,
  idleAfterDays,
  dates: datesOf(filter, Date.now()),
})

/** Tests a note against the moment of the test. */
export function buildSearchFilterPredicate(filter: SearchFilter, idleAfterDays = 5): (note: FilteredNote) => boolean {
  const { lens } = filter
  // 100,000 notes are tested within a few milliseconds, and a date costs more than the rest of the test.
  let last = { now: NaN, dates: undefined as NoteDates | undefined }
  return (note) => {
    const now = Date.now()
    if (last.now !== now) last = { now, dates: datesOf(filter, now) }
    const { dates } = last
    if (dates) {
      const date = +note[dates.field]
      if (!(date > 0 && date >= (dates.from ?? 0) && date < (dates.before ?? Infinity))) return false
    }
    return lens === 'all' || noteLifecycleBucket(note, idleAfterDays, now) === lens
  }
}

export const activeSearchFilterCount = ({ lens, time }: SearchFilter): number =>
  Number(lens !== 'all') + Number(time !== 'any')

export const isSearchFilterActive = (filter: SearchFilter): boolean => activeSearchFilterCount(filter) > 0

const shortOf = <Value>(options: readonly FilterOption<Value>[], value: Value) =>
  options.find((option) => option.value === value)!.short

/** Such as "inbox + edited 7d"; empty for a filter that lets everything pass. */
export function describeSearchFilter({ lens, time, field }: SearchFilter): string {
  const parts: string[] = []
  if (lens !== 'all') parts.push(shortOf(LIFECYCLE_LENS_OPTIONS, lens))
  const basis = field === 'created' ? 'created' : 'edited'
  if (time !== 'any') parts.push(`${basis} ${time === 'stale' ? 'over 90d ago' : shortOf(SEARCH_TIME_OPTIONS, time)}`)
  return parts.join(' + ')
}
