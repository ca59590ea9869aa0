import type { SqlRow, SqlValue } from '#shared/channels'
import { VAULT_MEDIA_SUFFIXES } from '#shared/paths/index.ts'

/** Reads the index beside the connection that writes, so that a report over 100,000 notes delays no writes. */
export type IndexQuery = (sql: string, params?: SqlValue[]) => Promise<SqlRow[]>

/** The index lists pictures and documents beside the notes. */
export const IS_NOTE = VAULT_MEDIA_SUFFIXES.map((suffix) => `notes.path NOT LIKE '%${suffix}'`).join(' AND ')

export async function rowsOf<Row>(query: IndexQuery, sql: string, params: SqlValue[] = []): Promise<Row[]> {
  return (await query(sql, params)) as Row[]
}
