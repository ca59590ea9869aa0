export type { BacklinkRow } from './backlink-row.ts'
export { createJournalCommandGuard, type JournalCommand } from './journal-command.ts'
export { openJournalConnection } from './journal-connection.ts'
export {
  NoteModel,
  UPSERT_NOTE,
  upsertNoteParams,
  type LifecycleBucket,
  type NoteInput,
  type NoteRow,
} from './note-model.ts'
export type { AutoTagCount, AutoTagRow, ManualTagCount, ResurfacingTag, TagSuggestion } from './tag-rows.ts'
export { createTransactionScope, type SqlConnection, type TransactionScope } from './transaction-scope.ts'
export type { Scope, Statement, Transaction } from './types.ts'
export { LONG_READ } from './long-read.ts'
