import { NoteModel, type NoteRow } from '#shared/database/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { LifecycleOverride } from './note-records.ts'

export const lifecycleBuckets = {
  /** Null when the index does not know the note. */
  moveToBucket(db: RuntimeDatabase, path: string, bucket: LifecycleOverride): Promise<NoteRow | null> {
    if (bucket === 'active') return NoteModel.moveToActive(db, path)
    return bucket === 'inbox' ? NoteModel.moveToInbox(db, path) : NoteModel.moveToIdle(db, path)
  },
}
