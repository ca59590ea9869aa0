export { followDailyNotes } from './follow-daily-notes.ts'
export { useDailyNoteEntries } from './use-daily-note-entries.ts'
