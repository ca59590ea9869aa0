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
  /** Runs all statements in one transaction. */
  batch(statements: BatchStatement[]): Promise<(SqlRow[] | RunResult | null)[]>
}

export const createRuntimeDatabase = (): RuntimeDatabase => ({
  query: async <Row>(sql: string, params: SqlValue[] = []) =>
    (await requireAppBridge().runtimeDbQuery(sql, params)) as Row[],
  run: async (sql, params = []) => requireAppBridge().runtimeDbRun(sql, params),
  execute: async (sql) => requireAppBridge().runtimeDbExecute(sql),
  batch: async (statements) => requireAppBridge().runtimeDbBatch(statements),
})
