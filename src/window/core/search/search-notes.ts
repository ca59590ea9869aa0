import { matchExpression } from '#shared/search/index.ts'
import type { RuntimeDatabase } from '#core/runtime/index.ts'

export interface SearchHit {
  path: string
  title: string
  /** Text around the hits; every second piece is a hit. */
  snippet: string[]
}

const mark = '\u0001'

export async function searchNotes(db: RuntimeDatabase, words: string, limit = 100): Promise<SearchHit[]> {
  const expression = matchExpression(words, 'all')
  if (!expression) return []
  const rows = await db.query(
    `SELECT path, title, snippet(notes_fts, 2, ?, ?, '…', 18) AS snippet FROM notes_fts
     WHERE notes_fts MATCH ? ORDER BY rank LIMIT ?`,
    [mark, mark, expression, limit],
  )
  return rows.map((row) => ({
    path: String(row.path),
    title: String(row.title),
    snippet: String(row.snippet ?? '')
      .replace(/\s+/g, ' ')
      .split(mark),
  }))
}
