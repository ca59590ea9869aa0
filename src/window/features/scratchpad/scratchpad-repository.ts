import type { SqlValue } from '#shared/channels/index.ts'
import type { RuntimeDatabase } from '#core/runtime/database.ts'

/** A short text that lives in the index, not in the vault. */
export interface ScratchpadEntry {
  id: number
  content: string
  created_at: number
  /** The note that was made of it. */
  promoted_to: string | null
}

const changed = async (db: RuntimeDatabase, sql: string, params: SqlValue[]) => (await db.run(sql, params)).changes > 0

export const scratchpadRepository = {
  async create(db: RuntimeDatabase, entry: { content: string; createdAt?: number }): Promise<ScratchpadEntry> {
    const { content, createdAt = Date.now() } = entry
    const sql = 'INSERT INTO scratchpad_entries (content, created_at) VALUES (?, ?)'
    const { lastInsertRowid } = await db.run(sql, [content, createdAt])
    return { id: lastInsertRowid, content, created_at: createdAt, promoted_to: null }
  },

  list: (db: RuntimeDatabase, { limit = 100, offset = 0 } = {}): Promise<ScratchpadEntry[]> =>
    db.query('SELECT * FROM scratchpad_entries ORDER BY created_at DESC LIMIT ? OFFSET ?', [limit, offset]),

  async find(db: RuntimeDatabase, id: number): Promise<ScratchpadEntry | null> {
    const [entry] = await db.query<ScratchpadEntry>('SELECT * FROM scratchpad_entries WHERE id = ?', [id])
    return entry ?? null
  },

  destroy: (db: RuntimeDatabase, id: number): Promise<boolean> =>
    changed(db, 'DELETE FROM scratchpad_entries WHERE id = ?', [id]),

  markPromoted: (db: RuntimeDatabase, id: number, path: string): Promise<boolean> =>
    changed(db, 'UPDATE scratchpad_entries SET promoted_to = ? WHERE id = ?', [path, id]),

  async count(db: RuntimeDatabase): Promise<number> {
    const [row] = await db.query<{ count: number }>('SELECT COUNT(*) as count FROM scratchpad_entries')
    return Number(row?.count ?? 0)
  },
}
