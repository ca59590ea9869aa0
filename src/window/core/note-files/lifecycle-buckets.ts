import { NoteModel, type NoteRow } from '#shared/database/index.ts'
import { DAY_MS } from '#shared/paths/index.ts'
import { CAPTURE_MS } from '#shared/search/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { LifecycleOverride, NoteRecord } from './note-records.ts'

type NoteAge = Pick<NoteRecord, 'created' | 'modified' | 'quick_capture' | 'lifecycle_override' | 'activated'>

/** Returns the stage of a note: in the inbox, active or in the background. */
export function noteLifecycleBucket(note: NoteAge, thresholdDays = 5, now = Date.now()): LifecycleOverride {
  const { lifecycle_override: chosen, activated } = note
  if (chosen === 'inbox' || chosen === 'idle') return chosen
  if (note.quick_capture && !activated && Math.abs(+note.modified - +note.created) <= CAPTURE_MS) return 'inbox'
  return Math.floor((now - Math.max(+note.modified, activated ?? 0)) / DAY_MS) <= thresholdDays ? 'active' : 'idle'
}

export const lifecycleBuckets = {
  /** Null when the index does not know the note. */
  moveToBucket(db: RuntimeDatabase, path: string, bucket: LifecycleOverride): Promise<NoteRow | null> {
    if (bucket === 'active') return NoteModel.moveToActive(db, path)
    return bucket === 'inbox' ? NoteModel.moveToInbox(db, path) : NoteModel.moveToIdle(db, path)
  },
}
