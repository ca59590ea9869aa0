import type { Migration } from './migrations.ts'
import type { Connection } from './types.ts'

export function tableExists(connection: Connection, name: string): boolean {
  return connection.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined
}

export function columnExists(connection: Connection, table: string, column: string): boolean {
  const columns = connection.pragma(`table_info(${table})`) as { name: string }[]
  return columns.some(({ name }) => name === column)
}

export function addColumnIfMissing(connection: Connection, table: string, column: string, definition: string): void {
  if (columnExists(connection, table, column)) return
  connection.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`)
}

export function getSchemaVersion(connection: Connection): number {
  return (connection.pragma('user_version', { simple: true }) as number | undefined) ?? 0
}

function setSchemaVersion(connection: Connection, version: number): void {
  connection.pragma(`user_version = ${Math.floor(version)}`)
}

function applyMigration(connection: Connection, migration: Migration): void {
  const { version, name } = migration
  if (version <= 0) throw new Error(`Migration version must be positive, got ${version}`)
  if (getSchemaVersion(connection) >= version) return
  try {
    connection.transaction(() => {
      migration.apply(connection)
      setSchemaVersion(connection, version)
    })()
  } catch (error) {
    console.error(`[db-migrations] FAILED v${version} ${name}:`, error)
    throw error
  }
  console.log(`[db-migrations] applied v${version} ${name}`)
}

export function runMigrations(connection: Connection, migrations: Migration[]): void {
  for (const migration of migrations.toSorted((left, right) => left.version - right.version))
    applyMigration(connection, migration)
}

/** The work may write in the list of tables, which SQLite reads again afterwards. */
export function withWritableSchema(connection: Connection, work: () => void): void {
  connection.unsafeMode(true)
  connection.pragma('writable_schema = ON')
  try {
    work()
  } finally {
    connection.pragma('writable_schema = RESET')
    connection.unsafeMode(false)
  }
}
