import type { Statement } from 'better-sqlite3'
import type { Connection } from '../types.ts'

/**
 * Prepares each SQL text when it is first used, and once. A table that could not be made then fails the calls that
 * need it, not the start.
 */
export function prepareOnFirstUse(connection: Connection): (sql: string) => Statement<unknown[]> {
  const statements = new Map<string, Statement<unknown[]>>()
  return (sql) => {
    const known = statements.get(sql)
    if (known) return known
    const statement = connection.prepare<unknown[]>(sql)
    statements.set(sql, statement)
    return statement
  }
}
