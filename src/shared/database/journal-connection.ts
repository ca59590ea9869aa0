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
  /** A transaction that has only read so far. Nobody else writes to the journal, so the host need not know of it. */
  let isUnsent = false

  async function send(command: JournalCommand): Promise<unknown> {
    if (closing) throw new Error('journal_connection_closed')
    guard(command)
    const result = await channel.call(command)
    if (closing) throw new Error('journal_connection_closed')
    return result
  }

  async function sendWrite(command: JournalCommand): Promise<unknown> {
    if (isUnsent) {
      isUnsent = false
      await send({ kind: 'begin' })
    }
    return send(command)
  }

  async function end(kind: 'commit' | 'rollback'): Promise<void> {
    if (isUnsent) isUnsent = false
    else await send({ kind })
  }

  const db = createTransactionScope({
    query: async (sql, params) => (await send({ kind: 'query', sql, params })) as SqlRow[],
    run: async (sql, params) => (await sendWrite({ kind: 'run', sql, params })) as RunResult,
    execute: async (sql) => void (await sendWrite({ kind: 'execute', sql })),
    begin: async () => void (isUnsent = true),
    commit: () => end('commit'),
    rollback: () => end('rollback'),
  })
  return { db, close: () => (closing ??= channel.close()) }
}
