import type { SqlValue } from '#shared/channels/index.ts'
import type { Connection } from './types.ts'

/**
 * What a vault's files don't tell: buckets and ages of notes, recordings, rejected tags, boards. While the index lacks
 * their notes, it waits in a table of its own. Notes come first, since the other rows refer to them.
 */
const PARKED = [
  { table: 'notes', path: 'path', which: 'TRUE' },
  { table: 'audio_recordings', path: 'note_path', which: 'TRUE' },
  { table: 'auto_tags', path: 'note_path', which: 'confirmed IS NOT NULL' },
  { table: 'action_items', path: 'note_path', which: "source_type = 'board'" },
  { table: 'kanban_boards', path: 'note_path', which: 'TRUE' },
]

/** SQL that narrows rows down by their path. */
export interface PathCondition {
  where(column: string): string
  params: SqlValue[]
}

export const anyPath: PathCondition = { where: () => 'TRUE', params: [] }
/** "0" follows "/" in the order of texts. */
export const pathsBelow = (folder: string): PathCondition => ({
  where: (column) => `${column} > ? AND ${column} < ?`,
  params: [`${folder}/`, `${folder}0`],
})
export const thesePaths = (paths: readonly string[]): PathCondition => ({
  where: (column) => `${column} IN (SELECT value FROM json_each(?))`,
  params: [JSON.stringify(paths)],
})

/** The texts of the notes are indexed anew. */
function columnsOf(connection: Connection, table: string): string[] {
  const columns = connection.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table)
  return columns.filter((name) => name !== 'indexed_modified')
}

export function createParkedRows(connection: Connection): void {
  connection.exec(`
    CREATE TABLE IF NOT EXISTS parked_rows (source TEXT, path TEXT, row TEXT);
    CREATE INDEX IF NOT EXISTS parked_rows_path ON parked_rows (path)`)
}

/** Call this before the rows are deleted. The tables of a vault that was left begin with `prefix`. */
export function parkRows(connection: Connection, { where, params }: PathCondition, prefix = ''): void {
  createParkedRows(connection)
  for (const { table, path, which } of PARKED) {
    const fields = columnsOf(connection, prefix + table).map((column) => `'${column}', ${column}`)
    // A damaged file may have lost the table.
    if (fields.length === 0) continue
    const chosen = `FROM ${prefix}${table} WHERE ${where(path)}`
    // Left from a time that was cut off.
    connection
      .prepare(`DELETE FROM parked_rows WHERE source = '${table}' AND path IN (SELECT ${path} ${chosen})`)
      .run(...params)
    connection
      .prepare(`INSERT INTO parked_rows SELECT '${table}', ${path}, json_object(${fields}) ${chosen} AND ${which}`)
      .run(...params)
  }
}

/** Call this before the notes are indexed. */
export function unparkRows(connection: Connection, { where, params }: PathCondition): void {
  for (const { table } of PARKED) {
    const names = columnsOf(connection, table)
    const values = names.map((column) => `row ->> '${column}'`)
    const parked = `FROM parked_rows WHERE source = '${table}' AND ${where('path')}`
    connection.prepare(`INSERT OR REPLACE INTO ${table} (${names}) SELECT ${values} ${parked}`).run(...params)
  }
  connection.prepare(`DELETE FROM parked_rows WHERE ${where('path')}`).run(...params)
}
