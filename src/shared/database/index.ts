export { createJournalCommandGuard, type JournalCommand, type JournalCommandGuard } from './journal-command.ts'
export { openJournalConnection, type JournalChannel } from './journal-connection.ts'
export { createTransactionScope, type SqlConnection, type TransactionScope } from './transaction-scope.ts'
export type { Scope, Statement } from './types.ts'
