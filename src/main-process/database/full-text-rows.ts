import type { Connection } from './types.ts'

/**
 * The condition `path = ?` on the full-text table, with one parameter. The table has no index on its path column, so
 * the plain comparison reads every row; the path's words are indexed and leave only a row or two to compare.
 */
export const FULL_TEXT_PATH_IS = `rowid IN (
  SELECT found.rowid FROM (SELECT ? AS path) AS wanted
  CROSS JOIN notes_fts AS found ON found.notes_fts MATCH path_phrase(wanted.path) AND found.path = wanted.path
)`

const SLOW_CONDITION = /(\bnotes_fts\s+WHERE\s+)path\s*=\s*\?(?!\d)/i

/** Statements of windows keep their plain form; this gives them the quick condition. */
export function quickenFullTextStatement(sql: string): string {
  return sql.replace(SLOW_CONDITION, (_, start: string) => start + FULL_TEXT_PATH_IS)
}

/** Makes `path_phrase` known to SQL, which the condition above needs. */
export function addPathPhrase(connection: Connection): void {
  connection.function('path_phrase', { deterministic: true }, (path) => pathPhrase(String(path)))
}

function pathPhrase(path: string): string {
  // Folder and name tell nearly every note apart; the words of the upper folders and the suffix stand in all of them.
  const end = path.split('/').slice(-2).join('/').replace(/\.[^./]*$/, '')
  const words = /[\p{L}\p{N}]/u.test(end) ? end : path
  return `path : "${words.replaceAll('"', '""')}"`
}
