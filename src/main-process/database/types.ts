import type { Database as SqliteDatabase } from 'better-sqlite3'
import type { SqlValue } from '#shared/channels/index.ts'
import type { Scope, Statement } from '#shared/database/index.ts'

export type { Scope, Statement }

/** The one synchronous connection to the index database. */
export type Connection = SqliteDatabase

/** The queue over the index database's one connection. */
export interface IndexScope extends Scope {
  /**
   * Runs synchronous work on the connection in its turn, outside anybody's transaction.
   * Written without a turn, its rows would vanish when a transaction that is open just then rolls back.
   */
  step<Result>(work: () => Result): Promise<Result>
  /** Whether others wait for the step that has the turn. A long one can then end early. */
  isAwaited(): boolean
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
  /** Hears of every write except received ones. */
  onWrite(observer: WriteObserver): () => void
  onAnyWrite(observer: WriteObserver): () => void
  /** Writes made by `work`, also after its awaits, count as received. */
  withReceiveFlag<Result>(work: () => Promise<Result>): Promise<Result>
}
