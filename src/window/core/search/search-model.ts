import { readHits, wordSearch, type NoteFilter, type OtherSpellings, type WordHitRow } from '#shared/search/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { appStore } from '../workspace/app-store.ts'

export interface ContentSearchHit {
  path: string
  title: string
  /** Every match stands between "**" and "**". */
  snippet: string
  /** Smaller is better. */
  rank: number
  /** Whether all words occur near each other, which counts for more than any rank. */
  isTogether?: boolean
}

export interface TitleSearchHit {
  path: string
  title: string
}

const CONTENT_OF_PATH =
  'SELECT path, title, substr(content, 1, 3000) AS snippet, ? AS rank FROM notes_fts WHERE path = ? LIMIT 1'

/** In this order: links between the tables must not stop it halfway. */
const INDEX_TABLES = ['notes', 'notes_fts', 'note_tags', 'tags', 'auto_tags', 'backlinks', 'action_items']
const KEPT_ROWS: Record<string, string> = {
  notes: 'UPDATE notes SET indexed_modified = NULL',
  auto_tags: 'DELETE FROM auto_tags WHERE confirmed IS NULL',
  // The indexer makes no rows of a board's cards.
  action_items: "DELETE FROM action_items WHERE source_type IS NOT 'board'",
}
/** These exist only once semantic search was set up. */
const VECTOR_TABLES = ['vec_chunks', 'note_chunks']

export const SearchModel = {
  async searchContent(
    db: RuntimeDatabase,
    text: string,
    limit = 50,
    folder?: string | null,
    paths?: readonly string[] | null,
    filter?: NoteFilter,
    others?: OtherSpellings,
  ): Promise<ContentSearchHit[]> {
    const among = paths?.length ? new Set(paths) : null
    // What is not among them is left out here, so more is asked for.
    const mostHits = among ? limit * 10 : limit
    const search = wordSearch(text, {
      limit: mostHits,
      folder,
      filter,
      vault: appStore.getState().vaultPath,
      others,
    })
    if (!search) return []
    const rows = await db.query<WordHitRow>(search.sql, search.params)
    return readHits(among ? rows.filter(({ path }) => among.has(path)) : rows, limit)
  },

  async contentForPaths(db: RuntimeDatabase, paths: readonly string[], limit = 10): Promise<ContentSearchHit[]> {
    const asked = [...new Set(paths)].filter(Boolean).slice(0, limit)
    const rows = await Promise.all(asked.map((path, at) => db.query<ContentSearchHit>(CONTENT_OF_PATH, [at + 1, path])))
    return rows.flat()
  },

  searchTitles: (db: RuntimeDatabase, text: string, limit = 50): Promise<TitleSearchHit[]> =>
    db.query('SELECT path, title FROM notes WHERE title LIKE ? ORDER BY modified DESC LIMIT ?', [`%${text}%`, limit]),

  async removeFromIndex(db: RuntimeDatabase, path: string): Promise<true> {
    await db.run('DELETE FROM notes_fts WHERE path = ?', [path])
    return true
  },

  /**
   * Empties the index; the main process then fills it from the vault. Files know nothing of pins, recordings and rejected
   * tags, so these rows stay.
   */
  async forceReindex(db: RuntimeDatabase): Promise<boolean> {
    try {
      for (const table of INDEX_TABLES) await db.execute(KEPT_ROWS[table] ?? `DELETE FROM ${table}`)
      for (const table of VECTOR_TABLES) await db.execute(`DELETE FROM ${table}`).catch(() => {})
      await db.execute('DELETE FROM note_summaries')
      return true
    } catch (error) {
      console.error('[SearchModel] force reindex failed:', error)
      return false
    }
  },
}
