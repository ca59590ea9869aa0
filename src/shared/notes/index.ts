export {
  editNoteText,
  LARGEST_INDEXED_NOTE,
  NOT_UTF8,
  NOTE_MISSING,
  VAULT_GONE,
  withLinesAdded,
  type NoteEdit,
  type NoteText,
  type NoteWriteAnswer,
} from './note-text.ts'
export { StoredText } from './stored-text.ts'
export { changeBetween, changesBetween, type TextChange } from './text-changes.ts'
export { readVoiceNoteMeta, type VoiceNoteMeta } from './voice-note-meta.ts'
