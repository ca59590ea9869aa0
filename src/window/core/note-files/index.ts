export { answerSaveRequests } from './answer-save-requests.ts'
export { CreateNoteFileService, type CreateNoteRequest } from './create-note-file-service.ts'
export type { FileOperationResult } from './file-operation-result.ts'
export { FolderService, type FolderEntry } from './folder-service.ts'
export { lifecycleBuckets, noteLifecycleBucket } from './lifecycle-buckets.ts'
export { NoteFileService, type MoveOptions } from './note-file-service.ts'
export {
  findProtectedFolder,
  isAtOrBelow,
  isInsideProtectedFolder,
  sanitizeNoteTitle,
  stripKnownNoteSuffix,
} from './note-paths.ts'
export {
  noteRecordFromScan,
  noteRecords,
  type FileChange,
  type LifecycleOverride,
  type NoteRecord,
  type ScannedEntry,
} from './note-records.ts'
export {
  createOpenEditorRegistry,
  EDITOR_SAVE_REQUIRED,
  openEditorRegistry,
  type EditorFilter,
  type OpenEditorEntry,
  type OpenEditorRegistry,
} from './open-editor-registry.ts'
export { QuickCaptureFileService } from './quick-capture-file-service.ts'
export { rewriteNote } from './rewrite-note.ts'
