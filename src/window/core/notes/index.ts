export { chooseBucket } from './choose-bucket.ts'
export { readCurrentText, saveTypedText } from './current-text.ts'
export { deletionQuestion, mayDelete } from './deletion-question.ts'
export { fileProgress } from './file-progress.ts'
export { followNote } from './follow-note.ts'
export {
  focusText,
  leaveText,
  nameText,
  nameWhenMade,
  shownText,
  useAskedFocus,
  useTextAfter,
  writeIn,
} from './focus-text.ts'
export { droppedFilePath, fileImportController, folderLabel, folderOfPath, isFileDrag } from './file-import.ts'
export { namesakeFolder } from './namesake-folder.ts'
export { followUser } from './follow-user.ts'
export { openLater } from './open-later.ts'
export { noteMoveEvents } from './note-move-events.ts'
export { notesController } from './notes-controller.ts'

export { showInFolder } from './show-in-folder.ts'
export { tellOfNewWords, tellOfOpenFiles, tellOfOpenItem } from './tell-open-files.ts'
export { useUnlistedFiles } from './unlisted-files.ts'
export { protectedFilesService, type ProtectedItemInfo } from './protected-files-service.ts'
