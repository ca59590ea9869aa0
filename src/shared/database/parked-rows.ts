import type { SqlValue } from '../channels/results.ts'
import type { Statement } from './types.ts'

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
export const PARKED_COLUMNS = `
  SELECT m.name AS source, c.name FROM sqlite_master m JOIN pragma_table_info(m.name) c
  WHERE m.name IN (${PARKED.map(({ table }) => `'${table}'`)}) AND c.name <> 'indexed_modified'`

/** A row of the query above. */
export interface ParkedColumn {
  source: string
  name: string
}

const columnsOf = (columns: readonly ParkedColumn[], table: string) =>
  columns.filter(({ source }) => source === table).map(({ name }) => name)

export const CREATE_PARKED_ROWS = 'CREATE TABLE IF NOT EXISTS parked_rows (source TEXT, path TEXT, row TEXT)'

/** To be run before the rows are deleted. */
export function parkStatements(columns: readonly ParkedColumn[], { where, params }: PathCondition): Statement[] {
  const statements: Statement[] = [{ sql: CREATE_PARKED_ROWS }]
  for (const { table, path, which } of PARKED) {
    const fields = columnsOf(columns, table).map((column) => `'${column}', ${column}`)
    const chosen = `FROM ${table} WHERE ${where(path)}`
    // Left from a time that was cut off.
    const old = `DELETE FROM parked_rows WHERE source = '${table}' AND path IN (SELECT ${path} ${chosen})`
    const park = `INSERT INTO parked_rows SELECT '${table}', ${path}, json_object(${fields}) ${chosen} AND ${which}`
    statements.push({ sql: old, params }, { sql: park, params })
  }
  return statements
}

/** To be run before the notes are indexed. */
export function unparkStatements(columns: readonly ParkedColumn[], { where, params }: PathCondition): Statement[] {
  const statements: Statement[] = []
  for (const { table } of PARKED) {
    const names = columnsOf(columns, table)
    const values = names.map((column) => `row ->> '${column}'`)
    const parked = `FROM parked_rows WHERE source = '${table}' AND ${where('path')}`
    statements.push({ sql: `INSERT OR REPLACE INTO ${table} (${names}) SELECT ${values} ${parked}`, params })
  }
  return [...statements, { sql: `DELETE FROM parked_rows WHERE ${where('path')}`, params }]
}
