export { ConfirmAutoTagService } from './confirm-auto-tag-service.ts'
export { CreateNoteFileService, type CreateNoteRequest } from './create-note-file-service.ts'
export { errorText } from './error-text.ts'
export type { FileOperationResult } from './file-operation-result.ts'
export { NoteFileService, type MoveOptions } from './note-file-service.ts'
export {
  createOpenEditorRegistry,
  EDITOR_SAVE_REQUIRED,
  openEditorRegistry,
  type EditorFilter,
  type OpenEditorEntry,
  type OpenEditorRegistry,
} from './open-editor-registry.ts'
export { QuickCaptureFileService } from './quick-capture-file-service.ts'
export { createRefreshBus, refreshBus, type RefreshHandler } from './refresh-bus.ts'
export { tagService } from './tag-service.ts'
