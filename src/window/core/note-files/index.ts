export { isDiskAway } from './disk-away.ts'
export type { FileOperationResult } from './file-operation-result.ts'

export { noteLifecycleBucket } from './lifecycle-buckets.ts'

export { sanitizeNoteTitle, stripKnownNoteSuffix } from './note-paths.ts'
export {
  createdTime,
  noteRecordFromScan,
  noteRecords,
  type LifecycleOverride,
  type NoteRecord,
} from './note-records.ts'
export { EDITOR_SAVE_REQUIRED, openEditorRegistry } from './open-editor-registry.ts'

export { rewriteNote } from './rewrite-note.ts'
export { undoableEdits, type UserEdit } from './undoable-edits.ts'
