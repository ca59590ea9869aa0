import type { RunResult, SqlRow, SqlValue } from '../channels/results.ts'
import type { JournalCommand, JournalCommandGuard } from './journal-command.ts'
import { createTransactionScope, type TransactionScope } from './transaction-scope.ts'

export interface JournalChannel {
  call(command: JournalCommand): Promise<unknown>
  close(): Promise<void>
}

/** What is asked again between two writes is seldom more. */
const MOST_ANSWERS = 100
/** In characters. Results with a longer text are not cached. */
const LONGEST_TEXT = 100_000

const isShort = (row: SqlRow) =>
  Object.values(row).every((value) => typeof value !== 'string' || value.length <= LONGEST_TEXT)

/** SQL on a sync journal that lives behind a channel. */
export function openJournalConnection(
  channel: JournalChannel,
  guard: JournalCommandGuard,
): { db: TransactionScope; close(): Promise<void> } {
  let closing: Promise<void> | null = null
  /** A transaction that has only read so far. The journal has no other writer, so the host need not know of it. */
  let isUnsent = false
  /** Single rows that were read since the last write; the steps of a run look at the same ones again and again. */
  const answers = new Map<string, SqlRow[]>()

  async function send(command: JournalCommand): Promise<unknown> {
    if (closing) throw new Error('journal_connection_closed')
    guard(command)
    const result = await channel.call(command)
    if (closing) throw new Error('journal_connection_closed')
    return result
  }

  async function query(sql: string, params?: SqlValue[]): Promise<SqlRow[]> {
    const question = JSON.stringify([sql, params])
    const known = closing ? undefined : answers.get(question)
    if (known) return known.map((row) => ({ ...row }))
    const rows = (await send({ kind: 'query', sql, params })) as SqlRow[]
    if (rows.length > 1 || !rows.every(isShort)) return rows
    if (answers.size >= MOST_ANSWERS) answers.clear()
    answers.set(question, rows)
    return rows.map((row) => ({ ...row }))
  }

  async function sendWrite(command: JournalCommand): Promise<unknown> {
    answers.clear()
    if (isUnsent) {
      isUnsent = false
      await send({ kind: 'begin' })
    }
    return send(command)
  }

  async function end(kind: 'commit' | 'rollback'): Promise<void> {
    if (kind === 'rollback') answers.clear()
    if (isUnsent) isUnsent = false
    else await send({ kind })
  }

  const db = createTransactionScope({
    query,
    run: async (sql, params) => (await sendWrite({ kind: 'run', sql, params })) as RunResult,
    execute: async (sql) => void (await sendWrite({ kind: 'execute', sql })),
    begin: async () => void (isUnsent = true),
    commit: () => end('commit'),
    async commitWith(statements) {
      const command: JournalCommand = { kind: 'finish', begins: isUnsent, statements }
      guard(command)
      answers.clear()
      isUnsent = false
      await send(command)
    },
    rollback: () => end('rollback'),
    async recover() {
      answers.clear()
      isUnsent = false
      await send({ kind: 'rollback' })
      return true
    },
  })
  return { db, close: () => (closing ??= channel.close()) }
}
