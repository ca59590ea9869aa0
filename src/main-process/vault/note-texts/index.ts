export { adoptNoteFile, fileState, stateOfVersion } from './file-versions.ts'
export { findMovedFile, moveKnownFolders } from './find-moved-file.ts'
export {
  connectNoteTexts,
  readNoteText,
  replaceNoteText,
  rewriteNote,
  saveNoteEditors,
  writeNoteText,
} from './note-texts.ts'
