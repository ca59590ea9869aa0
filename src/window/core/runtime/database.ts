import type { RunResult, SqlRow, SqlValue } from '#shared/channels/index.ts'
import { requireAppBridge } from './bridge.ts'

export interface BatchStatement {
  kind: 'query' | 'execute' | 'run'
  sql: string
  params?: SqlValue[]
}

/** The window's access to the index database. */
export interface RuntimeDatabase {
  query<Row = SqlRow>(sql: string, params?: SqlValue[]): Promise<Row[]>
  run(sql: string, params?: SqlValue[]): Promise<RunResult>
  execute(sql: string): Promise<void>
  /**
   * Runs all statements in one transaction and one request. Prefer this to `transaction` if you know the statements
   * beforehand.
   */
  batch(statements: BatchStatement[]): Promise<(SqlRow[] | RunResult | null)[]>
  /** The body must use the database that it is passed: all other statements wait until the transaction has ended. */
  transaction<Result>(body: (db: RuntimeDatabase) => Promise<Result>): Promise<Result>
}

/** The main process rolls back a transaction after 11 seconds without a statement: no need to wait longer. */
const LONGEST_WAIT_MS = 12_000

const direct: RuntimeDatabase = {
  query: async <Row>(sql: string, params: SqlValue[] = []) =>
    (await requireAppBridge().runtimeDbQuery(sql, params)) as Row[],
  run: async (sql, params = []) => requireAppBridge().runtimeDbRun(sql, params),
  execute: async (sql) => requireAppBridge().runtimeDbExecute(sql),
  batch: async (statements) => requireAppBridge().runtimeDbBatch(statements),
  transaction: async () => {
    throw new Error('Transactions do not nest')
  },
}

async function runTransaction<Result>(body: (db: RuntimeDatabase) => Promise<Result>): Promise<Result> {
  await direct.execute('BEGIN')
  try {
    const result = await body(direct)
    await direct.execute('COMMIT')
    return result
  } catch (error) {
    await direct.execute('ROLLBACK').catch(() => {})
    throw error
  }
}

async function settled(work: Promise<unknown>, longestMs: number): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const enough = new Promise((resolve) => (timer = setTimeout(resolve, longestMs)))
  await Promise.race([work, enough])
  clearTimeout(timer)
}

export function createRuntimeDatabase(): RuntimeDatabase {
  let lastTransaction: Promise<unknown> | null = null

  /**
   * Everything that this window sends during a transaction becomes part of it, and a rollback would undo it. Without an
   * open transaction the statement is sent synchronously, which keeps the order of the calls.
   */
  async function outside<Result>(call: () => Promise<Result>): Promise<Result> {
    const patience = performance.now() + LONGEST_WAIT_MS
    while (lastTransaction && performance.now() < patience) await settled(lastTransaction, patience - performance.now())
    return call()
  }

  async function afterTheLast<Result>(before: Promise<unknown> | null, body: (db: RuntimeDatabase) => Promise<Result>) {
    if (before) await settled(before, LONGEST_WAIT_MS)
    return runTransaction(body)
  }

  return {
    query: (sql, params) => outside(() => direct.query(sql, params)),
    run: (sql, params) => outside(() => direct.run(sql, params)),
    execute: (sql) => outside(() => direct.execute(sql)),
    batch: (statements) => outside(() => direct.batch(statements)),
    async transaction(body) {
      const work = afterTheLast(lastTransaction, body)
      const ended = work.catch(() => {})
      lastTransaction = ended
      try {
        return await work
      } finally {
        if (lastTransaction === ended) lastTransaction = null
      }
    },
  }
}
