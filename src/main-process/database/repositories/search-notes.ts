import type { SqlValue } from '#shared/channels/index.ts'
import {
  AMONG_NOTES,
  matchInChunks,
  matchTelling,
  passingPaths,
  readHits,
  wordSearch,
  type NoteFilter,
  type WordHit,
  type WordHitRow,
} from '#shared/search/index.ts'
import { isDamage } from '../file-failures.ts'
import type { Connection } from '../types.ts'
import { otherSpellings } from './other-spellings.ts'

// These take a connection, so that a worker can answer on one of its own while the index is written to.

export type { WordHit as SearchHit }

export interface TitleHit {
  path: string
  title: string
}

function searchRows<Row>(connection: Connection, sql: string, params: readonly SqlValue[]): Row[] {
  try {
    return connection.prepare<SqlValue[], Row>(sql).all(...params)
  } catch (error) {
    // `watchIndexFile` gets this error, and makes a damaged word index anew.
    if (isDamage(error)) throw error
    console.error('[Database] Search error:', error)
    return []
  }
}

/** First the notes in which the words stand near each other, then the best with any of them. A failed search is logged and finds nothing. */
export function searchNotes(
  connection: Connection,
  query: string,
  limit = 50,
  folder?: string | null,
  vault?: string | null,
  filter?: NoteFilter | null,
): WordHit[] {
  const search = wordSearch(query, { limit, folder, vault, filter, others: otherSpellings(connection, query) })
  return search ? readHits(searchRows<WordHitRow>(connection, search.sql, search.params), limit) : []
}
/** Notes whose title holds the text, latest first; "%" and "_" stand for any letters. */
export function searchTitles(connection: Connection, text: string, limit = 50): TitleHit[] {
  return connection
    .prepare<[string, number], TitleHit>(
      'SELECT path, title FROM notes WHERE title LIKE ? ORDER BY modified DESC LIMIT ?',
    )
    .all(`%${text}%`, limit)
}

/** Returns those of the given notes that contain an important word, without order or rank. */
export function searchAmong(connection: Connection, query: string, paths: readonly string[]): WordHit[] {
  const expression = matchTelling(query, otherSpellings(connection, query))
  if (!expression) return []
  return readHits(searchRows<WordHitRow>(connection, AMONG_NOTES, [expression, JSON.stringify(paths)]))
}

/** The search compares this many chunks to find the notes that contain them. */
const MOST_CHUNKS = 300
/** A word in the title says more than one in the text. */
const TITLE_WEIGHT = 4

const byChunk = (passing: string) => `
  SELECT note_path FROM (
    SELECT rowid AS id, bm25(note_chunks_fts, ${TITLE_WEIGHT}, 1) AS score FROM note_chunks_fts
    WHERE note_chunks_fts MATCH ? ${passing && `AND +rowid IN (SELECT id FROM note_chunks WHERE ${passing})`}
    ORDER BY score LIMIT ${MOST_CHUNKS}
  ) JOIN note_chunks USING (id) GROUP BY note_path ORDER BY min(score) LIMIT ?`

/** Which chunks a search is about. */
export interface ChunkScope {
  folder?: string | null
  filter?: NoteFilter | null
}

/** The condition on `note_path`, or an empty text. */
export function chunksWithin({ folder, filter }: ChunkScope): { where: string; params: SqlValue[] } {
  const conditions: string[] = []
  const params: SqlValue[] = []
  if (folder) {
    // "0" follows "/" in the order of texts.
    conditions.push("note_path > ? || '/' AND note_path < ? || '0'")
    params.push(...Array.from({ length: 2 }, () => folder.replace(/\/$/, '')))
  }
  const passing = filter && passingPaths(filter)
  if (passing) {
    conditions.push(`note_path IN (${passing.sql})`)
    params.push(...passing.params)
  }
  return { where: conditions.join(' AND '), params }
}

/** The paths of the notes whose best chunk matches best. */
export function searchChunks(connection: Connection, query: string, limit: number, scope: ChunkScope = {}): string[] {
  const { where, params } = chunksWithin(scope)
  const expression = matchInChunks(query, otherSpellings(connection, query))
  const rows = searchRows<{ note_path: string }>(connection, byChunk(where), [expression, ...params, limit])
  return rows.map(({ note_path }) => note_path)
}

const WITH_CHUNKS =
  'SELECT count(*) FROM json_each(?) AS given WHERE EXISTS (SELECT 1 FROM note_chunks WHERE note_path = given.value)'

export const countWithChunks = (connection: Connection, paths: readonly string[]): number =>
  connection.prepare<[string], number>(WITH_CHUNKS).pluck().get(JSON.stringify(paths))!
