import type { SqlValue } from '../channels/index.ts'
import { DAY_MS } from '../paths/index.ts'

/** Which notes a search is about. */
export interface NoteFilter {
  bucket?: 'inbox' | 'active' | 'idle'
  /** After so many days without a change, a note is idle. */
  idleAfterDays?: number
  dates?: NoteDates
}

/** In milliseconds; the second time is the first that no longer counts. */
export interface NoteDates {
  field: 'modified' | 'created'
  from?: number
  before?: number
}

/** In milliseconds. A capture that was last changed within this time after its creation counts as unchanged. */
export const CAPTURE_MS = 2000

const BUCKET = `
  CASE WHEN lifecycle_override IN ('inbox', 'idle') THEN lifecycle_override
    WHEN quick_capture AND coalesce(activated, 0) = 0 AND abs(modified - created) <= ${CAPTURE_MS} THEN 'inbox'
    WHEN ? - max(modified, coalesce(activated, 0)) < (? + 1) * ${DAY_MS} THEN 'active'
    ELSE 'idle' END`

/** Returns the statement that finds the paths of all notes that a filter lets through, or null if it lets all through. */
export function passingPaths(
  { bucket, idleAfterDays = 5, dates }: NoteFilter,
  now = Date.now(),
): { sql: string; params: SqlValue[] } | null {
  const conditions: string[] = []
  const params: SqlValue[] = []
  if (bucket) {
    conditions.push(`${BUCKET} = ?`)
    params.push(now, idleAfterDays, bucket)
  }
  if (dates) {
    const field = dates.field === 'created' ? 'created' : 'modified'
    conditions.push(`${field} >= ?`)
    params.push(Math.max(dates.from ?? 1, 1))
    if (dates.before !== undefined) {
      conditions.push(`${field} < ?`)
      params.push(dates.before)
    }
  }
  return conditions.length ? { sql: `SELECT path FROM notes WHERE ${conditions.join(' AND ')}`, params } : null
}
