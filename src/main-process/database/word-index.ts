import Database from 'better-sqlite3'
import { isFull } from './file-failures.ts'
import { FULL_TEXT_PATH_INDEX } from './full-text-rows.ts'
import { setUsualMerging } from './merge-words.ts'
import { FULL_TEXT_TABLE } from './tables.ts'
import type { Connection } from './types.ts'

/** The tables in which SQLite stores the full-text table. */
export const WORD_INDEX_TABLES = ['data', 'idx', 'content', 'docsize', 'config'].map((part) => `notes_fts_${part}`)

export const isTableSound = (connection: Connection, table: string): boolean =>
  connection.pragma(`integrity_check("${table}")`, { simple: true }) === 'ok'

/** Reads all of it: for a worker. */
export const isWordIndexSound = (connection: Connection): boolean =>
  [...WORD_INDEX_TABLES, 'notes_fts'].every((table) => isTableSound(connection, table))

export function createWordIndex(connection: Connection): void {
  connection.exec(FULL_TEXT_TABLE)
  connection.exec(FULL_TEXT_PATH_INDEX)
  setUsualMerging(connection)
}

const LEFT_PAGES = 'damagedWordIndexLeft'

/**
 * Begins an empty word index in the place of a damaged one. The notes are marked to be read again.
 * SQLite can't drop a table with a bad page, so it is only taken from the list of tables.
 */
export function renewWordIndex(connection: Connection): void {
  connection.unsafeMode(true)
  connection.pragma('writable_schema = ON')
  try {
    connection.exec(`
      BEGIN IMMEDIATE;
      DELETE FROM sqlite_master WHERE tbl_name IN ('notes_fts', ${WORD_INDEX_TABLES.map((name) => `'${name}'`).join()});
      UPDATE notes SET indexed_modified = NULL;
      INSERT OR REPLACE INTO preferences VALUES ('${LEFT_PAGES}', 'true');
      COMMIT`)
  } finally {
    if (connection.inTransaction) connection.exec('ROLLBACK')
    connection.pragma('writable_schema = RESET')
    connection.unsafeMode(false)
  }
  createWordIndex(connection)
  removeLeftPages(connection)
}

/** The old pages hold words of notes that may be protected later. Writing the file anew leaves them out. */
export function removeLeftPages(connection: Connection): void {
  const isLeft = connection.prepare('SELECT 1 FROM preferences WHERE key = ?').get(LEFT_PAGES)
  if (!isLeft) return
  // On a connection of its own, since this one would do it in memory.
  const writer = new Database(connection.name)
  try {
    writer.exec('VACUUM')
  } catch (error) {
    if (!isFull(error)) throw error
    // The new index works without it, and the next start tries again.
    return console.warn('[Database] No room yet to remove the damaged word index:', error)
  } finally {
    writer.close()
  }
  connection.prepare('DELETE FROM preferences WHERE key = ?').run(LEFT_PAGES)
}
