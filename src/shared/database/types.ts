import type { RunResult, SqlRow, SqlValue } from '../channels/results.ts'

export interface Statement {
  sql: string
  params?: SqlValue[]
}

/** SQL in one queue: statements and transactions of many callers never interleave. */
export interface Scope {
  query<Row = SqlRow>(sql: string, params?: SqlValue[]): Promise<Row[]>
  run(sql: string, params?: SqlValue[]): Promise<RunResult>
  execute(sql: string): Promise<void>
  /** The body must use the scope it is given: awaiting the outer one inside would wait for itself. */
  transaction<Result>(body: (scope: Scope) => Promise<Result>): Promise<Result>
  runBatch(statements: Statement[]): Promise<RunResult>
}

export interface Transaction extends Scope {
  /** Runs the statements last, together with the commit: to another process, that is a single call. */
  finish(statements: readonly Statement[]): void
}
