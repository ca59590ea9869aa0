export { ConfirmAutoTagService } from './confirm-auto-tag-service.ts'
export {
  addCrashBreadcrumb,
  BREADCRUMB_PRIVACY_SCHEMA,
  captureCrashException,
  captureCrashMessage,
  EVENT_PRIVACY_SCHEMA,
  filterCrashBreadcrumb,
  registerCrashReporter,
  scrubCrashEvent,
  type CrashReporter,
} from './crash-reports.ts'
export { CreateNoteFileService, type CreateNoteRequest } from './create-note-file-service.ts'
export { errorText } from './error-text.ts'
export {
  createExportController,
  exportController,
  getExportPort,
  type ExportController,
  type ExportControllerOptions,
  type ExportPort,
} from './export/export-controller.ts'
export type { ExportAdapter, ExportFormat, ExportResult, ShowToast } from './export/export-note.ts'
export {
  collectFolderPaths,
  createFileImportController,
  droppedFilePath,
  fileImportController,
  folderLabel,
  folderOfPath,
  getFileImportPort,
  getImportFsDriver,
  isFileDrag,
  type FileImportPort,
  type TreeEntry,
} from './file-import.ts'
export type { FileOperationResult } from './file-operation-result.ts'
export { FolderService, type FolderEntry } from './folder-service.ts'
export { lifecycleBuckets, noteLifecycleBucket } from './lifecycle-buckets.ts'
export { NoteFileService, type MoveOptions } from './note-file-service.ts'
export {
  noteRecordFromScan,
  noteRecords,
  type FileChange,
  type LifecycleOverride,
  type NoteRecord,
  type ScannedEntry,
} from './note-records.ts'
export {
  openDailyNoteInWorkspace,
  type DailyNoteWorkspace,
  type OpenDailyNoteRequest,
} from './open-daily-note-in-workspace.ts'
export {
  localDateKey,
  OpenDailyNoteService,
  type DailyNoteResult,
  type DailyNoteSettings,
} from './open-daily-note-service.ts'
export {
  createOpenEditorRegistry,
  EDITOR_SAVE_REQUIRED,
  openEditorRegistry,
  type EditorFilter,
  type OpenEditorEntry,
  type OpenEditorRegistry,
} from './open-editor-registry.ts'
export {
  filterCommandsByCapability,
  getPlatformCapabilities,
  type PlatformCapabilities,
  type PlatformCapability,
} from './platform-capabilities.ts'
export { QuickCaptureFileService } from './quick-capture-file-service.ts'
export { createRefreshBus, refreshBus, type RefreshHandler } from './refresh-bus.ts'
export { formatRelativeTime } from './relative-time.ts'
export { promoteScratchpadEntry } from './scratchpad/promote-scratchpad-entry.ts'
export {
  createScratchpadController,
  getScratchpadPort,
  scratchpadController,
  SCRATCHPAD_PAGE,
  type ScratchpadPort,
} from './scratchpad/scratchpad-controller.ts'
export type { ScratchpadEntry } from './scratchpad/scratchpad-repository.ts'
export { scratchpadStore, type ScratchpadMode, type ScratchpadStore } from './scratchpad/scratchpad-store.ts'
export { tagService } from './tag-service.ts'
export {
  createTagsController,
  type TagsController,
  type TagsControllerOptions,
  type TagsState,
} from './tags-controller.ts'
export { throttledReload } from './throttled-reload.ts'
export { setEventTracker, trackEvent, type EventProperties, type TrackEvent } from './track-event.ts'
