import type { Statement } from 'better-sqlite3'
import type { Connection } from '../types.ts'
import { searchNotes, searchTitles } from './search-notes.ts'

/**
 * The full-text table cannot be asked for a path without reading every row. Its rows are stored in an ordinary table,
 * whose second column is the path: an index there finds a row at once and is kept up to date by SQLite itself.
 */
const PATH_INDEX = 'CREATE INDEX IF NOT EXISTS full_text_by_path ON notes_fts_content(c0)'
/**
 * Merging 16 pieces of the word index at a time, not 4, takes a third off a first indexing and keeps single turns
 * short; SQLite remembers it with the table.
 */
const MERGE_RARELY = `
  INSERT INTO notes_fts (notes_fts, rank) VALUES ('automerge', 16);
  INSERT INTO notes_fts (notes_fts, rank) VALUES ('crisismerge', 64)`
const ROWS_OF_PATH = 'rowid IN (SELECT id FROM notes_fts_content WHERE c0 = ?)'

const ROWS_AT_ONCE = 20

interface FullTextStatements {
  remove: Statement<[path: string]>
  insert: Statement<[path: string, title: string, content: string]>
}

export function createFullTextRepository(connection: Connection) {
  let prepared: FullTextStatements | undefined
  // On first use: without the full-text table everything but searching still works.
  const statements = () => {
    if (!prepared) {
      connection.exec(PATH_INDEX)
      connection.exec(MERGE_RARELY)
      prepared = {
        remove: connection.prepare(`DELETE FROM notes_fts WHERE ${ROWS_OF_PATH}`),
        insert: connection.prepare('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)'),
      }
    }
    return prepared
  }

  return {
    /** Removes the rows of a path; run it before `insertFtsStmt`, since nothing keeps a path unique. */
    get deleteFtsStmt() {
      return statements().remove
    },
    get insertFtsStmt() {
      return statements().insert
    },
    removeFromIndex(path: string): void {
      statements().remove.run(path)
    },
    /**
     * Path and text of every row. The walk may pause between two rows for as long as it likes: SQLite's own iterators
     * would hold up every write meanwhile.
     */
    *iterateFtsContent(): Generator<{ path: string; content: string }> {
      const next = connection.prepare<[after: number], { rowid: number; path: string; content: string }>(
        `SELECT rowid, path, content FROM notes_fts WHERE rowid > ? ORDER BY rowid LIMIT ${ROWS_AT_ONCE}`,
      )
      for (let rows = next.all(0); rows.length > 0; rows = next.all(rows.at(-1)!.rowid)) {
        for (const { path, content } of rows) yield { path, content }
      }
    },
    searchContent: (query: string, limit?: number, folder?: string | null) =>
      searchNotes(connection, query, limit, folder),
    searchByTitle: (text: string, limit?: number) => searchTitles(connection, text, limit),
  }
}

export type FullTextRepository = ReturnType<typeof createFullTextRepository>
