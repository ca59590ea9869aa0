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

/**
 * Makes the work all or nothing. Within a transaction that is open already, its owner decides on a failure: a savepoint
 * for each step of each note would take a tenth of the time in which a vault is indexed.
 */
export function inTransaction<Args extends unknown[], Result>(
  connection: Connection,
  work: (...args: Args) => Result,
): (...args: Args) => Result {
  const alone = connection.transaction(work)
  return (...args) => (connection.inTransaction ? work(...args) : alone(...args))
}

/**
 * Takes the rows of a note that has none yet, so that nothing has to be compared. `place` is where the row belongs in the
 * index that is spread most.
 */
export type InsertRow = (place: string, write: () => void) => void
