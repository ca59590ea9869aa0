import type { Connection } from '../types.ts'

export interface NoteSummary {
  summary: string
  createdAt: number
}

export function createNoteSummariesRepository(connection: Connection) {
  const find = connection.prepare<[string, string], NoteSummary>(
    'SELECT summary, created_at AS createdAt FROM note_summaries WHERE note_path = ? AND content_hash = ?',
  )
  const upsert = connection.prepare<[string, string, string, number]>(
    'INSERT OR REPLACE INTO note_summaries (note_path, content_hash, summary, created_at) VALUES (?, ?, ?, ?)',
  )
  const remove = connection.prepare<[string]>('DELETE FROM note_summaries WHERE note_path = ?')

  return {
    /** Null also when the summary was made from another text. */
    getNoteSummary: (notePath: string, contentHash: string): NoteSummary | null =>
      find.get(notePath, contentHash) ?? null,
    upsertNoteSummary: (notePath: string, contentHash: string, summary: string): void =>
      void upsert.run(notePath, contentHash, summary, Date.now()),
    deleteNoteSummaries: (notePath: string): void => void remove.run(notePath),
  }
}
