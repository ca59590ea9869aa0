export { readCurrentText, saveTypedText } from './current-text.ts'
export { deletionQuestion, mayDelete } from './deletion-question.ts'
export { focusText, openToWrite, useTextAfter, writeIn } from './focus-text.ts'
export { droppedFilePath, fileImportController, folderLabel, folderOfPath, isFileDrag } from './file-import.ts'
export { noteMoveEvents } from './note-move-events.ts'
export { notesController } from './notes-controller.ts'

export { showInFolder } from './show-in-folder.ts'
export { protectedFilesService, type ProtectedItemInfo } from './protected-files-service.ts'
