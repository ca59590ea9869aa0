import type { SqlValue } from '../channels/index.ts'
import { LONG_READ } from '../database/long-read.ts'
import { matchExpression, matchInFolder, matchTelling, matchTogether, PATH_IN_FOLDER } from './match-expression.ts'
import { unspacedSearch, unspacedWords } from './unspaced-search.ts'

export interface WordHit {
  path: string
  title: string
  /** Text around the hits, which stand between "**". */
  snippet: string
  /** Smaller is better. */
  rank: number
  /** Milliseconds; null for a file that has no notes row yet. */
  modified: number | null
  /** All words stand near each other, which counts for more than any rank. */
  isTogether: boolean
}

export type WordHitRow = Omit<WordHit, 'isTogether'> & { isTogether: 0 | 1 }

interface WordSearchOptions {
  limit: number
  folder?: string | null
  vault?: string | null
}

/** So many notes in which the words stand together come first. */
const MOST_TOGETHER = 5

/** Encloses a match until the asterisks that the note itself holds are gone. */
const MARK = '\u0001'

const SNIPPET = `snippet(notes_fts, 2, '${MARK}', '${MARK}', '...', 32) AS snippet`
const MODIFIED = '(SELECT modified FROM notes WHERE notes.path = found.path) AS modified'

/** The column "rank" would be worked out twice, which takes as long as the search. */
const best = (where: string, isTogether: 0 | 1) => `
  SELECT id, c0 AS path, c1 AS title, score AS rank, ${isTogether} AS isTogether FROM (
    SELECT rowid AS id, bm25(notes_fts) AS score FROM notes_fts WHERE notes_fts MATCH ? ${where} ORDER BY score LIMIT ?
  ) JOIN notes_fts_content USING (id)`

/**
 * Two searches for notes, and one for their texts around the telling words: with all words, a snippet of a long note
 * takes longer than the search. Unless those texts are a table of their own, and by the plus sign, the words would be
 * looked up again for each note.
 */
const togetherThenAny = (where: string) => `
  SELECT path, title, coalesce(snippet, (SELECT substr(c2, 1, 200) FROM notes_fts_content AS whole WHERE whole.id = found.id))
    AS snippet, rank, ${MODIFIED}, isTogether
  FROM (WITH hit AS MATERIALIZED (${best(where, 1)} UNION ALL ${best(where, 0)}), around AS MATERIALIZED
      (SELECT rowid AS id, ${SNIPPET} FROM notes_fts WHERE notes_fts MATCH ? AND +rowid IN (SELECT id FROM hit))
    SELECT * FROM hit LEFT JOIN around USING (id)
  ) AS found ORDER BY isTogether DESC, rank`

/** Those of given notes, whose paths are a list in JSON, that match an expression. */
export const AMONG_NOTES = `
  SELECT path, title, ${SNIPPET}, 0 AS rank, ${MODIFIED}, 0 AS isTogether FROM notes_fts AS found
  WHERE notes_fts MATCH ?
    AND +rowid IN (SELECT id FROM notes_fts_content WHERE c0 IN (SELECT value FROM json_each(?)))`

/** The statement that finds notes by their words; null when the text holds none. `readHits` reads its rows. */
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

/** Each note once, the best first. */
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
