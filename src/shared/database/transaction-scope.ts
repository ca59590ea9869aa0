import type { RunResult, SqlRow, SqlValue } from '../channels/results.ts'
import { createSerialQueue } from '../serial-queue.ts'
import type { Scope, Statement, Transaction } from './types.ts'

/** What a transaction scope wraps. */
export interface SqlConnection {
  query(sql: string, params?: SqlValue[]): Promise<SqlRow[]>
  run(sql: string, params?: SqlValue[]): Promise<RunResult>
  execute(sql: string): Promise<void>
  begin(): Promise<void>
  commit(): Promise<void>
  /** Runs statements and commits, in one call. */
  commitWith?(statements: readonly Statement[]): Promise<void>
  rollback(): Promise<void>
  /**
   * Ends any open transaction, and returns whether this worked. Connections that can't tell leave this function out,
   * and have to be reopened instead.
   */
  recover?(): Promise<boolean>
  /** Lets timers and messages through. Called between steps when many were waiting. */
  pause?(): Promise<void>
}

export interface TransactionScope extends Scope {
  transaction<Result>(body: (scope: Transaction) => Promise<Result>): Promise<Result>
  /** Runs `work` as one step of the queue, outside any transaction. */
  step<Result>(work: () => Result | Promise<Result>): Promise<Result>
  /** Whether others wait for the step that has the turn. A long one can then end early. */
  isAwaited(): boolean
}

const UNCERTAIN = 'Database transaction outcome is uncertain; reopen the connection'

/** A longer run of waiting steps pauses. */
const LONGEST_RUN_MS = 10

interface StepQueue {
  add<Result>(work: () => Result | Promise<Result>): Promise<Result>
  /** Refuses further steps and waits for the last one. */
  close(): Promise<unknown>
}

function createStepQueue(): StepQueue {
  const inTurn = createSerialQueue()
  let open = true
  return {
    add(work) {
      if (!open) return Promise.reject(new Error('Transaction scope is closed'))
      return inTurn(work)
    },
    close() {
      open = false
      return inTurn(() => {})
    },
  }
}

export function createTransactionScope(connection: SqlConnection): TransactionScope {
  let savepoints = 0
  let uncertain = false
  let waiting = 0
  let runStarted = 0

  async function runTransaction<Result>(
    nested: boolean,
    body: (scope: Transaction) => Promise<Result>,
  ): Promise<Result> {
    const savepoint = nested ? `sp_${++savepoints}` : null
    try {
      await (savepoint ? connection.execute(`SAVEPOINT ${savepoint}`) : connection.begin())
    } catch (error) {
      uncertain = true
      throw error
    }
    const queue = createStepQueue()
    const last: Statement[] = []
    const scope: Transaction = {
      ...scopeOver((work) => queue.add(() => work()), true),
      finish: (statements) => void last.push(...statements),
    }
    try {
      const result = await body(scope)
      await queue.close()
      if (uncertain) throw new Error(UNCERTAIN)
      if (last.length > 0 && !savepoint && connection.commitWith) {
        await connection.commitWith(last)
        return result
      }
      for (const { sql, params } of last) await connection.run(sql, params)
      await (savepoint ? connection.execute(`RELEASE SAVEPOINT ${savepoint}`) : connection.commit())
      return result
    } catch (error) {
      await queue.close()
      try {
        if (savepoint) {
          await connection.execute(`ROLLBACK TO SAVEPOINT ${savepoint}`)
          await connection.execute(`RELEASE SAVEPOINT ${savepoint}`)
        } else {
          await connection.rollback()
        }
      } catch {
        uncertain = true
      }
      throw error
    }
  }

  function scopeOver(add: StepQueue['add'], nested: boolean): Omit<TransactionScope, 'step' | 'isAwaited'> {
    const step: StepQueue['add'] = (work) =>
      add(() => {
        if (uncertain) throw new Error(UNCERTAIN)
        return work()
      })
    const scope: Omit<TransactionScope, 'step' | 'isAwaited'> = {
      query: <Row>(sql: string, params?: SqlValue[]) => step(() => connection.query(sql, params)) as Promise<Row[]>,
      run: (sql, params) => step(() => connection.run(sql, params)),
      execute: (sql) => step(() => connection.execute(sql)),
      transaction: (body) => step(() => runTransaction(nested, body)),
      runBatch: (statements) =>
        scope.transaction(async (inner) => {
          const total: RunResult = { changes: 0, lastInsertRowid: 0 }
          for (const { sql, params } of statements) {
            const result = await inner.run(sql, params)
            total.changes += result.changes
            total.lastInsertRowid = result.lastInsertRowid
          }
          return total
        }),
    }
    return scope
  }

  const rootQueue = createStepQueue()
  const addToRoot: StepQueue['add'] = (work) => {
    if (waiting++ === 0) runStarted = performance.now()
    return rootQueue
      .add(async () => {
        if (performance.now() - runStarted > LONGEST_RUN_MS) {
          await connection.pause?.()
          runStarted = performance.now()
        }
        // No transaction is meant to be open here, so one that a failure left behind can be ended for good.
        if (uncertain && (await connection.recover?.())) uncertain = false
        return work()
      })
      .finally(() => waiting--)
  }
  return {
    ...scopeOver(addToRoot, false),
    step: (work) =>
      addToRoot(() => {
        if (uncertain) throw new Error(UNCERTAIN)
        return work()
      }),
    isAwaited: () => waiting > 1,
  }
}
