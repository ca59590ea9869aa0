import { matchExpression, matchInFolder, PATH_IN_FOLDER, unspacedSearch, unspacedWords } from '#shared/search/index.ts'
import { isDamage } from '../file-failures.ts'
import type { Connection } from '../types.ts'

// These take a connection, so that a worker can answer on one of its own while the index is written to.

export interface SearchHit {
  path: string
  title: string
  /** Text around the hits, which stand between "**". */
  snippet: string
  /** Smaller is better. */
  rank: number
  /** Milliseconds; null for a file that has no notes row yet. */
  modified: number | null
}

export interface TitleHit {
  path: string
  title: string
}

const search = (where = '') => `
  SELECT found.path, found.title, snippet(notes_fts, 2, '**', '**', '...', 32) AS snippet, found.rank, notes.modified
  FROM notes_fts AS found LEFT JOIN notes ON notes.path = found.path
  WHERE notes_fts MATCH ? ${where} ORDER BY found.rank LIMIT ?`

const SEARCH = search()
const SEARCH_IN_FOLDER = search(PATH_IN_FOLDER.replaceAll('path', 'found.path'))

function searchUnspaced(connection: Connection, words: string[], limit: number, folder?: string | null): SearchHit[] {
  const range = folder ? Array.from({ length: 2 }, () => folder.replace(/\/$/, '')) : []
  const found = unspacedSearch(words, folder ? PATH_IN_FOLDER : '')
  return connection
    .prepare<unknown[], SearchHit>(`SELECT hit.*, modified FROM (${found}) AS hit LEFT JOIN notes USING (path)`)
    .all(...words, ...range, limit, '**', '**')
}

/** The notes that match best; a failed search is logged and finds nothing. */
export function searchNotes(
  connection: Connection,
  query: string,
  limit = 50,
  folder?: string | null,
  vault?: string | null,
): SearchHit[] {
  const expression = matchExpression(query, vault)
  if (!expression) return []
  const words = unspacedWords(query)
  try {
    if (words.length) return searchUnspaced(connection, words, limit, folder)
    if (!folder) return connection.prepare<[string, number], SearchHit>(SEARCH).all(expression, limit)
    const path = folder.replace(/\/$/, '')
    return connection
      .prepare<[string, string, string, number], SearchHit>(SEARCH_IN_FOLDER)
      .all(matchInFolder(expression, folder), path, path, limit)
  } catch (error) {
    // `watchIndexFile` gets this error, and makes a damaged word index anew.
    if (isDamage(error)) throw error
    console.error('[Database] Search error:', error)
    return []
  }
}

/** Notes whose title holds the text, latest first; "%" and "_" stand for any letters. */
export function searchTitles(connection: Connection, text: string, limit = 50): TitleHit[] {
  return connection
    .prepare<[string, number], TitleHit>(
      'SELECT path, title FROM notes WHERE title LIKE ? ORDER BY modified DESC LIMIT ?',
    )
    .all(`%${text}%`, limit)
}
