import type { Connection } from '../database/types.ts'

/** What may stand before a statement. */
const NOTHING = /^(?:[\s;\uFEFF]|--[^\n]*|\/\*[^]*?(?:\*\/|$))*/
/**
 * Reads and changes rows. All others could open or write files anywhere, or change how the index works; a limit for its
 * size, by which tests fill the disk, could not.
 */
const ALLOWED = /^(?:SELECT|WITH|INSERT|REPLACE|UPDATE|DELETE|PRAGMA max_page_count)(?!\w)/i

/** Throws for a statement that no page needs, such as ATTACH, VACUUM INTO or a PRAGMA. */
export function assertPageStatement(sql: string): void {
  if (!ALLOWED.test(sql.slice(NOTHING.exec(sql)![0].length)))
    throw new Error('Pages may only read and change rows of the index')
}

/** For what is executed without being prepared, and could hold several statements: SQLite itself finds their ends. */
export function assertPageScript(connection: Connection, sql: string): void {
  assertPageStatement(sql)
  connection.prepare(sql)
}
