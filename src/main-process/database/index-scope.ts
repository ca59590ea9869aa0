import type { Statement } from 'better-sqlite3'
import type { RunResult, SqlRow, SqlValue } from '#shared/channels/index.ts'
import { createTransactionScope, type SqlConnection } from '#shared/database/index.ts'
import { noteFileFailure } from './file-failures.ts'
import { quickenFullTextStatement } from './full-text-rows.ts'
import type { Connection, IndexScope } from './types.ts'

type Prepared = Statement<SqlValue[]>

/** Callers send the same few statements over and over; preparing costs more than running most of them. */
const PREPARED_STATEMENTS = 200

function createStatementCache(handle: Connection): (sql: string) => Prepared {
  const prepared = new Map<string, Prepared>()
  return (sql) => {
    let statement = prepared.get(sql)
    if (statement) prepared.delete(sql)
    else statement = handle.prepare<SqlValue[]>(quickenFullTextStatement(sql))
    prepared.set(sql, statement)
    if (prepared.size > PREPARED_STATEMENTS) prepared.delete(prepared.keys().next().value!)
    return statement
  }
}

function connectionOver(handle: Connection): SqlConnection {
  const prepare = createStatementCache(handle)
  let inTransaction = false

  function checked<Result>(work: () => Result): Result {
    // A full disk, for one, makes SQLite end the whole transaction; what follows would be kept without its beginning.
    if (inTransaction && !handle.inTransaction) throw new Error('The database has rolled the transaction back')
    try {
      return work()
    } catch (error) {
      noteFileFailure(handle, error)
      throw error
    }
  }

  return {
    query: async (sql, params = []) =>
      checked(() => {
        const statement = prepare(sql)
        if (statement.reader) return statement.all(...params) as SqlRow[]
        statement.run(...params)
        return []
      }),
    run: async (sql, params: SqlValue[] = []): Promise<RunResult> =>
      checked(() => {
        const { changes, lastInsertRowid } = prepare(sql).run(...params)
        return { changes, lastInsertRowid: Number(lastInsertRowid) }
      }),
    execute: async (sql) => checked(() => void handle.exec(sql)),
    async begin() {
      checked(() => {
        handle.exec('BEGIN IMMEDIATE')
        inTransaction = true
      })
    },
    commit: async () =>
      checked(() => {
        handle.exec('COMMIT')
        inTransaction = false
      }),
    async rollback() {
      inTransaction = false
      if (handle.inTransaction) handle.exec('ROLLBACK')
    },
    async recover() {
      inTransaction = false
      if (handle.inTransaction) handle.exec('ROLLBACK')
      return !handle.inTransaction
    },
    pause: () => new Promise((resolve) => setImmediate(resolve)),
  }
}

const scopes = new WeakMap<Connection, IndexScope>()

/** The one scope of a connection. */
export function getTransactionScope(handle: Connection): IndexScope {
  let scope = scopes.get(handle)
  if (!scope) {
    const transactions = createTransactionScope(connectionOver(handle))
    const step = <Result>(work: () => Result | Promise<Result>) =>
      transactions.step(work).catch((error: unknown) => {
        noteFileFailure(handle, error)
        throw error
      })
    scope = { ...transactions, step }
    scopes.set(handle, scope)
  }
  return scope
}
