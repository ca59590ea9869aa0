import type { Database as SqliteDatabase } from 'better-sqlite3'
import type { RunResult, SqlRow, SqlValue } from '#shared/channels'

/** The one synchronous connection to the index database. */
export type Connection = SqliteDatabase

export interface Statement {
  sql: string
  params?: SqlValue[]
}

/** SQL in one queue: statements and transactions of many callers never interleave. */
export interface Scope {
  query<Row = SqlRow>(sql: string, params?: SqlValue[]): Promise<Row[]>
  run(sql: string, params?: SqlValue[]): Promise<RunResult>
  execute(sql: string): Promise<void>
  transaction<Result>(body: (scope: Scope) => Promise<Result>): Promise<Result>
  runBatch(statements: Statement[]): Promise<RunResult>
}

export interface WriteEvent {
  table: string
  operation: 'INSERT' | 'UPDATE' | 'DELETE'
  sql: string
  params?: SqlValue[]
  changes: number
  /** The write was received through sync, so it must not be sent back. */
  received: boolean
}

export type WriteObserver = (event: WriteEvent) => void

/** The index database as services get it: every successful write reaches the observers. */
export interface CallbackDb extends Scope {
  onWrite(observer: WriteObserver): () => void
  onAnyWrite(observer: WriteObserver): () => void
  /** Writes made by `work`, also after its awaits, count as received. */
  receiving<Result>(work: () => Promise<Result>): Promise<Result>
}
