export { adoptNoteFile, fileState } from './file-versions.ts'
export { findMovedFile } from './find-moved-file.ts'
export {
  connectNoteTexts,
  readNoteText,
  replaceNoteText,
  rewriteNote,
  saveNoteEditors,
  writeNoteText,
} from './note-texts.ts'
