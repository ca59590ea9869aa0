import type { SqlValue } from '#shared/channels'

/** SQLite's error doesn't name the row that broke a foreign key, so it is logged here, without the note's text. */
export function logForeignKeyFailure(error: unknown, channel: string, sql: string, params: SqlValue[] = []) {
  if ((error as { code?: string } | null)?.code !== 'SQLITE_CONSTRAINT_FOREIGNKEY') return
  console.warn('[runtimeBridge] foreign key constraint failed', {
    channel,
    sql: sql.replace(/\s+/g, ' ').trim().slice(0, 240),
    params: params.map((value, index) => ({
      index,
      type: value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value,
      preview: typeof value === 'string' ? value.slice(0, 80) : typeof value === 'number' ? String(value) : undefined,
    })),
  })
}
