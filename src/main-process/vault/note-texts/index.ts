export { adoptNoteFile } from './file-versions.ts'
export {
  connectNoteTexts,
  readNoteText,
  replaceNoteText,
  rewriteNote,
  saveNoteEditors,
  writeNoteText,
} from './note-texts.ts'
