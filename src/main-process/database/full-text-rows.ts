/**
 * The full-text table cannot be asked for a path without reading every row. It keeps its texts in an ordinary table,
 * though, whose column `c0` is the path; SQLite keeps an index there up to date by itself.
 */
export const FULL_TEXT_PATH_INDEX = 'CREATE INDEX IF NOT EXISTS full_text_by_path ON notes_fts_content(c0)'

/** The condition `path = ?` on the full-text table, by that index. */
export const FULL_TEXT_PATH_IS = 'rowid IN (SELECT id FROM notes_fts_content WHERE c0 = ?)'

const SLOW_CONDITION = /(\bnotes_fts\s+WHERE\s+)path\s*=\s*\?(?!\d)/i

/** Statements of windows keep their plain form; this gives them the quick condition. */
export function quickenFullTextStatement(sql: string): string {
  return sql.replace(SLOW_CONDITION, (_, start: string) => start + FULL_TEXT_PATH_IS)
}
