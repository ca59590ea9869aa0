import type { LifecycleBucket, NoteInput, NoteRow } from '#shared/database/index.ts'
import { DAY_MS } from '#shared/paths/index.ts'

/** A capture saved again within this time was not edited. */
const UNEDITED_MS = 2000

function daysSinceModified(row: { modified: number | Date }): number {
  return Math.floor((Date.now() - Number(row.modified)) / DAY_MS)
}

/**
 * The bucket stored with a note. Unlike `lifecycleBucketOf`, it lets a capture leave the inbox once it was edited, and
 * counts whole days.
 */
export function computeNoteBucket(
  row: Pick<NoteInput, 'created' | 'modified' | 'quick_capture' | 'lifecycle_override'> &
    Partial<Pick<NoteRow, 'activated'>>,
  thresholdDays = 5,
): LifecycleBucket | null {
  const { created, modified, quick_capture: captured, lifecycle_override: override, activated } = row
  if (override === 'inbox' || override === 'idle') return override
  if (modified === null || (captured && created === null)) return null
  if (captured && !activated && Math.abs(modified - created!) <= UNEDITED_MS) return 'inbox'
  return daysSinceModified({ modified: Math.max(modified, activated ?? 0) }) <= thresholdDays ? 'active' : 'idle'
}
