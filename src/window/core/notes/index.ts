export { readCurrentText, saveTypedText } from './current-text.ts'
export { deletionQuestion } from './deletion-question.ts'
export { focusText, openToWrite, useTextAfter, writeIn } from './focus-text.ts'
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
export { noteMoveEvents, type NoteMove } from './note-move-events.ts'
export {
  createNotesController,
  notesController,
  type CreateNoteOptions,
  type NotesController,
} from './notes-controller.ts'
export { getNotesPort, type NotesPort } from './notes-port.ts'
export { showInFolder } from './show-in-folder.ts'
export {
  protectedFilesService,
  type ProtectedItemInfo,
  type ProtectResult,
  type RecoveryQuestion,
  type RemovalResult,
  type UnlockResult,
} from './protected-files-service.ts'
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
