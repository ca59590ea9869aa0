import type { SqlValue } from '../channels/index.ts'
import { LONG_READ } from '../database/long-read.ts'
import { matchExpression, matchInFolder, matchTelling, matchTogether, PATH_IN_FOLDER } from './match-expression.ts'
import { unspacedSearch, unspacedWords } from './unspaced-search.ts'

export interface WordHit {
  path: string
  title: string
  /** Text around the hits, with "**" before and after each hit. */
  snippet: string
  /** The lower, the better. */
  rank: number
  /** In milliseconds, or null for a file that has no row in `notes` yet. */
  modified: number | null
  /** Whether all words occur near each other. Such notes come before all others, whatever their rank. */
  isTogether: boolean
}

export type WordHitRow = Omit<WordHit, 'isTogether'> & { isTogether: 0 | 1 }

interface WordSearchOptions {
  limit: number
  folder?: string | null
  vault?: string | null
}

/** At most this many notes with the words near each other come first. */
const MOST_TOGETHER = 5

/** Marks the hits until the asterisks of the note itself are removed. */
const MARK = '\u0001'

const SNIPPET = `snippet(notes_fts, 2, '${MARK}', '${MARK}', '...', 32) AS snippet`
const MODIFIED = '(SELECT modified FROM notes WHERE notes.path = found.path) AS modified'

/** Computes the score once. The column "rank" would be computed twice, which takes as long as the search. */
const best = (where: string, isTogether: 0 | 1) => `
  SELECT id, c0 AS path, c1 AS title, score AS rank, ${isTogether} AS isTogether FROM (
    SELECT rowid AS id, bm25(notes_fts) AS score FROM notes_fts WHERE notes_fts MATCH ? ${where} ORDER BY score LIMIT ?
  ) JOIN notes_fts_content USING (id)`

/**
 * Combines two searches for notes with a search for their snippets. The snippets use only the important words, since
 * with all words the snippet of a long note takes longer than the search. The materialized table and the plus sign keep
 * SQLite from repeating the search for each note.
 */
const togetherThenAny = (where: string) => `
  SELECT path, title, coalesce(snippet, (SELECT substr(c2, 1, 200) FROM notes_fts_content AS whole WHERE whole.id = found.id))
    AS snippet, rank, ${MODIFIED}, isTogether
  FROM (WITH hit AS MATERIALIZED (${best(where, 1)} UNION ALL ${best(where, 0)}), around AS MATERIALIZED
      (SELECT rowid AS id, ${SNIPPET} FROM notes_fts WHERE notes_fts MATCH ? AND +rowid IN (SELECT id FROM hit))
    SELECT * FROM hit LEFT JOIN around USING (id)
  ) AS found ORDER BY isTogether DESC, rank`

/** Finds those notes of a JSON list of paths that match an expression. */
export const AMONG_NOTES = `
  SELECT path, title, ${SNIPPET}, 0 AS rank, ${MODIFIED}, 0 AS isTogether FROM notes_fts AS found
  WHERE notes_fts MATCH ?
    AND +rowid IN (SELECT id FROM notes_fts_content WHERE c0 IN (SELECT value FROM json_each(?)))`

/**
 * Returns the statement that finds notes by their words, or null if the text contains no words. Pass its rows to
 * `readHits`.
 */
export function wordSearch(
  text: string,
  { limit, folder, vault }: WordSearchOptions,
): { sql: string; params: SqlValue[] } | null {
  const expression = matchExpression(text, vault)
  if (!expression) return null
  const where = folder ? PATH_IN_FOLDER : ''
  const inFolder = folder ? Array.from({ length: 2 }, () => folder.replace(/\/$/, '')) : []
  const words = unspacedWords(text)
  if (words.length) {
    const found = unspacedSearch(words, where)
    return {
      sql: `${LONG_READ} SELECT found.*, ${MODIFIED}, 0 AS isTogether FROM (${found}) AS found`,
      params: [...words, ...inFolder, limit, MARK, MARK],
    }
  }
  const match = (wanted: string) => (folder ? matchInFolder(wanted, folder) : wanted)
  const together = [match(matchTogether(text)), ...inFolder, Math.min(limit, MOST_TOGETHER)]
  const any = [match(expression), ...inFolder, limit]
  return {
    sql: togetherThenAny(where),
    params: [...together, ...any, matchTelling(text)],
  }
}

/** Returns each note once, the best first. */
export function readHits(rows: readonly WordHitRow[], limit = rows.length): WordHit[] {
  const hits = new Map<string, WordHit>()
  for (const row of rows) {
    if (hits.size >= limit) break
    if (hits.has(row.path)) continue
    const snippet = row.snippet.replaceAll('**', '').replaceAll(MARK, '**')
    hits.set(row.path, { ...row, snippet, isTogether: row.isTogether === 1 })
  }
  return [...hits.values()]
}
