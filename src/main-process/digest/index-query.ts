import type { SqlRow, SqlValue } from '#shared/channels'
import { VAULT_MEDIA_SUFFIXES } from '#shared/paths/index.ts'

/** Reads the index beside the connection that writes, so that a report over 100,000 notes delays no writes. */
export type IndexQuery = (sql: string, params?: SqlValue[]) => Promise<SqlRow[]>

/** The index lists pictures and documents beside the notes. */
export const IS_NOTE = VAULT_MEDIA_SUFFIXES.map((suffix) => `notes.path NOT LIKE '%${suffix}'`).join(' AND ')

export async function rowsOf<Row>(query: IndexQuery, sql: string, params: SqlValue[] = []): Promise<Row[]> {
  return (await query(sql, params)) as Row[]
}

/** The files of some programs say when they were copied, not when they were written. The earlier date is the note's. */
export const CREATED = 'min(created, coalesce(modified, created))'
