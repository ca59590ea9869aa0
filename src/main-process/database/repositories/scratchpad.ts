import type { Connection } from '../types.ts'

export interface ScratchpadEntry {
  id: number
  content: string
  created_at: number
  /** The note the entry was turned into. */
  promoted_to: string | null
}

export function createScratchpadRepository(connection: Connection) {
  const insert = connection.prepare<[string, number]>(
    'INSERT INTO scratchpad_entries (content, created_at) VALUES (?, ?)',
  )
  const newest = connection.prepare<[number, number], ScratchpadEntry>(
    'SELECT * FROM scratchpad_entries ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?',
  )
  const find = connection.prepare<[number], ScratchpadEntry>('SELECT * FROM scratchpad_entries WHERE id = ?')
  const remove = connection.prepare<[number]>('DELETE FROM scratchpad_entries WHERE id = ?')
  const promote = connection.prepare<[string, number]>('UPDATE scratchpad_entries SET promoted_to = ? WHERE id = ?')
  const count = connection.prepare<[], number>('SELECT count(*) FROM scratchpad_entries').pluck()
  const search = connection.prepare<[string, number], ScratchpadEntry>(
    'SELECT * FROM scratchpad_entries WHERE content LIKE ? ORDER BY created_at DESC, id DESC LIMIT ?',
  )

  return {
    addScratchpadEntry(content: string): ScratchpadEntry {
      const created_at = Date.now()
      const { lastInsertRowid } = insert.run(content, created_at)
      return { id: Number(lastInsertRowid), content, created_at, promoted_to: null }
    },
    getScratchpadEntries: (limit = 100, offset = 0): ScratchpadEntry[] => newest.all(limit, offset),
    getScratchpadEntry: (id: number): ScratchpadEntry | undefined => find.get(id),
    deleteScratchpadEntry: (id: number): number => remove.run(id).changes,
    setScratchpadPromoted: (id: number, notePath: string): void => void promote.run(notePath, id),
    getScratchpadCount: (): number => count.get()!,
    searchScratchpad: (query: string, limit = 50): ScratchpadEntry[] => search.all(`%${query}%`, limit),
  }
}
