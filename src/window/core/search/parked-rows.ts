import type { BatchStatement, RuntimeDatabase } from '../runtime/database.ts'

/**
 * What a vault's files don't tell: buckets and ages of notes, recordings, rejected tags, boards. While another vault is
 * open, it waits in a table of its own. Notes come first, since the other rows refer to them.
 */
const PARKED = [
  { table: 'notes', path: 'path', which: 'TRUE' },
  { table: 'audio_recordings', path: 'note_path', which: 'TRUE' },
  { table: 'auto_tags', path: 'note_path', which: 'confirmed IS NOT NULL' },
  { table: 'action_items', path: 'note_path', which: "source_type = 'board'" },
  { table: 'kanban_boards', path: 'note_path', which: 'TRUE' },
]

const execute = (sql: string): BatchStatement => ({ kind: 'execute', sql })

async function columnsOf(db: RuntimeDatabase, table: string): Promise<string[]> {
  const columns = await db.query<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  // The texts of the notes are indexed anew.
  return columns.map(({ name }) => name).filter((name) => name !== 'indexed_modified')
}

/** To be run before the tables are emptied. */
export async function parkRows(db: RuntimeDatabase): Promise<void> {
  const statements = [execute('CREATE TABLE IF NOT EXISTS parked_rows (source TEXT, path TEXT, row TEXT)')]
  for (const { table, path, which } of PARKED) {
    const fields = (await columnsOf(db, table)).map((column) => `'${column}', ${column}`)
    // Left from a switch that was cut off.
    statements.push(
      execute(`DELETE FROM parked_rows WHERE source = '${table}' AND path IN (SELECT ${path} FROM ${table})`),
      execute(
        `INSERT INTO parked_rows SELECT '${table}', ${path}, json_object(${fields}) FROM ${table} WHERE ${which}`,
      ),
    )
  }
  await db.batch(statements)
}

/** Into empty tables. */
export async function unparkRows(db: RuntimeDatabase, vault: string): Promise<void> {
  // "0" follows "/".
  const below = 'path > ? AND path < ?'
  const params = [`${vault}/`, `${vault}0`]
  const statements: BatchStatement[] = []
  for (const { table } of PARKED) {
    const columns = await columnsOf(db, table)
    const values = columns.map((column) => `row ->> '${column}'`)
    const sql = `INSERT OR REPLACE INTO ${table} (${columns}) SELECT ${values} FROM parked_rows WHERE source = '${table}' AND ${below}`
    statements.push({ kind: 'run', sql, params })
  }
  statements.push({ kind: 'run', sql: `DELETE FROM parked_rows WHERE ${below}`, params })
  await db.batch(statements)
}
