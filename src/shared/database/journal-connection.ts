import type { RunResult, SqlRow } from '../channels/results.ts'
import type { JournalCommand, JournalCommandGuard } from './journal-command.ts'
import { createTransactionScope, type TransactionScope } from './transaction-scope.ts'

export interface JournalChannel {
  call(command: JournalCommand): Promise<unknown>
  close(): Promise<void>
}

/** SQL on a sync journal that lives behind a channel. */
export function openJournalConnection(
  channel: JournalChannel,
  guard: JournalCommandGuard,
): { db: TransactionScope; close(): Promise<void> } {
  let closing: Promise<void> | null = null

  async function send(command: JournalCommand): Promise<unknown> {
    if (closing) throw new Error('journal_connection_closed')
    guard(command)
    const result = await channel.call(command)
    if (closing) throw new Error('journal_connection_closed')
    return result
  }

  const db = createTransactionScope({
    query: async (sql, params) => (await send({ kind: 'query', sql, params })) as SqlRow[],
    run: async (sql, params) => (await send({ kind: 'run', sql, params })) as RunResult,
    execute: async (sql) => void (await send({ kind: 'execute', sql })),
    begin: async () => void (await send({ kind: 'begin' })),
    commit: async () => void (await send({ kind: 'commit' })),
    rollback: async () => void (await send({ kind: 'rollback' })),
  })
  return { db, close: () => (closing ??= channel.close()) }
}
