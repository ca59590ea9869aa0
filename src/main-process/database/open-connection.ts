import Database from 'better-sqlite3'
import { upgradeLegacyColumns } from './column-upgrades.ts'
import { createIndex, INDEX_NAMES } from './indexes.ts'
import { INDEX_MIGRATIONS } from './migrations.ts'
import { runMigrations, tableExists } from './schema-version.ts'
import { createTable, TABLE_NAMES } from './tables.ts'
import { addTextFunctions } from './text-functions.ts'
import { recordTaskChanges } from './task-changes.ts'
import type { Connection } from './types.ts'
import { createWordIndex } from './word-index.ts'

const CHECKPOINT_INTERVAL_MS = 300_000
/** The preference that says that the tasks in the notes have their present form. */
export const TASKS_MIGRATION_DONE = 'tasksMigrationV2Done'

/** Opens or creates the index database and brings its schema up to date. */
export function openConnection(file: string): Connection {
  const connection = new Database(file)
  try {
    prepareConnection(connection)
    return connection
  } catch (error) {
    connection.close()
    throw error
  }
}

function prepareConnection(connection: Connection): void {
  addTextFunctions(connection)
  connection.pragma('journal_mode = WAL')
  connection.pragma('synchronous = NORMAL')
  connection.pragma('foreign_keys = ON')
  // Each savepoint notes down what it may have to restore: in a file, that takes longer than the writing itself.
  connection.pragma('temp_store = MEMORY')
  // In kilobytes, and taken only as needed: links and tags of a large vault go to pages all over their indexes.
  connection.pragma('cache_size = -64000')
  // Deleted text is overwritten, or the file would still hold the words of notes that were encrypted later.
  connection.pragma('secure_delete = ON')
  startCheckpoints(connection)

  const isNew = !tableExists(connection, 'preferences')
  createTables(connection)
  // An index that begins now has no tasks of an older form: opening a folder changes no note in it.
  if (isNew) connection.exec(`INSERT INTO preferences (key, value) VALUES ('${TASKS_MIGRATION_DONE}', 'true')`)
  runMigrations(connection, INDEX_MIGRATIONS)
  recordTaskChanges(connection)
}

/** Creates what is missing, also after a change of the vault. */
export function createTables(connection: Connection): void {
  for (const table of TABLE_NAMES) connection.exec(createTable(table))
  upgradeLegacyColumns(connection)
  try {
    createWordIndex(connection)
  } catch {
    // Everything but searching works without it, and searches report their own failure.
  }
  for (const index of INDEX_NAMES) connection.exec(createIndex(index))
}

function startCheckpoints(connection: Connection): void {
  const timer = setInterval(() => {
    if (!connection.open) return clearInterval(timer)
    try {
      connection.pragma('wal_checkpoint(PASSIVE)')
    } catch {
      // The next one will do it.
    }
  }, CHECKPOINT_INTERVAL_MS)
  timer.unref()
}
