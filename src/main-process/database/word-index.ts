import { FULL_TEXT_PATH_INDEX } from './full-text-rows.ts'
import { setUsualMerging } from './merge-words.ts'
import { withWritableSchema } from './schema-version.ts'
import { FULL_TEXT_TABLE } from './tables.ts'
import type { Connection } from './types.ts'
import { wantFileWrittenAnew } from './write-file-anew.ts'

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

/**
 * Begins an empty word index in the place of a damaged one. The notes are marked to be read again.
 * SQLite can't drop a table with a bad page, so it is only taken from the list of tables. Its pages hold words until the
 * file is written anew.
 */
export function renewWordIndex(connection: Connection): void {
  const begin = connection.transaction(() => {
    connection.exec(`
      DELETE FROM sqlite_master WHERE tbl_name IN ('notes_fts', ${WORD_INDEX_TABLES.map((name) => `'${name}'`).join()});
      UPDATE notes SET indexed_modified = NULL`)
    wantFileWrittenAnew(connection)
  })
  withWritableSchema(connection, begin.immediate)
  createWordIndex(connection)
}
