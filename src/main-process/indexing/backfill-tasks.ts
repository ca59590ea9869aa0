import { readFileSync } from 'node:fs'
import { DAY_MS } from '#shared/paths/index.ts'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'
import { keepTurnShort } from '../vault/files/index.ts'
import { readableText } from '../vault/note-texts/decode-note.ts'

/**
 * Finds recently changed notes. Notes that still wait to be indexed are left out, since indexing will read their tasks.
 */
const INDEXED_SINCE = 'SELECT path, modified FROM notes WHERE indexed_modified IS NOT NULL AND modified >= ?'

/** Reads the tasks of recently changed notes into an index that has none yet, and returns their number. */
export async function backfillActionItems(index: IndexDatabase, days = 7): Promise<number> {
  const notes = index.getDb().prepare<[number], { path: string; modified: number }>(INDEXED_SINCE)
  let count = 0
  for (const { path, modified } of notes.all(Date.now() - days * DAY_MS)) {
    if (!/\.(?:md|markdown)$/.test(path)) continue
    await keepTurnShort()
    try {
      const tasks = index.parseTasksFromContent(readableText(readFileSync(path)), path)
      if (tasks.length === 0) continue
      await getTransactionScope(index.getDb()).step(() => index.ingestTaskLinesForNote(path, tasks, modified))
      count += tasks.length
    } catch (error) {
      console.error(`[ActionItems] Backfill error for ${path}:`, error)
    }
  }
  return count
}
