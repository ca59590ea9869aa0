import { FULL_TEXT_PATH_IS } from '../full-text-rows.ts'
import type { Connection } from '../types.ts'
import { prepareOnFirstUse } from './prepared.ts'
import { searchNotes, searchTitles } from './search-notes.ts'

const ROWS_AT_ONCE = 20

export function createFullTextRepository(connection: Connection) {
  const sql = prepareOnFirstUse(connection)
  const deleteFtsStmt = () => sql(`DELETE FROM notes_fts WHERE ${FULL_TEXT_PATH_IS}`)

  return {
    /** Removes the rows of a path; run it before `insertFtsStmt`, since nothing keeps a path unique. */
    get deleteFtsStmt() {
      return deleteFtsStmt()
    },
    /** Takes path, title and content. */
    get insertFtsStmt() {
      return sql('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)')
    },
    removeFromIndex(path: string): void {
      deleteFtsStmt().run(path)
    },
    /**
     * Path and text of every row, or of about so many spread over the whole table. The walk may pause between two rows
     * for as long as it likes: SQLite's own iterators would hold up every write meanwhile.
     */
    *iterateFtsContent(most = Infinity): Generator<{ path: string; content: string }> {
      // Reads from the table in which SQLite stores the texts, since the full-text table itself would be read from its
      // start each time.
      const last = sql('SELECT MAX(id) FROM notes_fts_content').pluck().get() as number | null
      const step = Math.max(1, Math.floor((last ?? 0) / most))
      const next = connection.prepare<[from: number, to: number], { id: number; path: string; content: string }>(
        `SELECT id, c0 AS path, c2 AS content FROM notes_fts_content WHERE id BETWEEN ? AND ? ORDER BY id
          LIMIT ${step === 1 ? ROWS_AT_ONCE : 1}`,
      )
      let from = 0
      for (let rows = next.all(from, last ?? 0); rows.length > 0; rows = next.all(from, last ?? 0)) {
        for (const { path, content } of rows) yield { path, content }
        from = rows.at(-1)!.id + step
      }
    },
    searchContent: (query: string, limit?: number, folder?: string | null, vault?: string | null) =>
      searchNotes(connection, query, limit, folder, vault),
    searchByTitle: (text: string, limit?: number) => searchTitles(connection, text, limit),
  }
}

export type FullTextRepository = ReturnType<typeof createFullTextRepository>
