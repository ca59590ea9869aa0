import type { SqlRow, SqlValue } from '#shared/channels'

/** Reads the index beside the connection that writes, so that a report over 100,000 notes holds nobody up. */
export type IndexQuery = (sql: string, params?: SqlValue[]) => Promise<SqlRow[]>

export async function rowsOf<Row>(query: IndexQuery, sql: string, params: SqlValue[] = []): Promise<Row[]> {
  return (await query(sql, params)) as Row[]
}
