import { readFileSync } from 'node:fs'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'
import { keepTurnShort } from '../vault/files/index.ts'

const DAY_MS = 86_400_000

/** Reads the tasks of the notes changed lately, for an index that has none yet; answers how many there were. */
export async function backfillActionItems(index: IndexDatabase, days = 7): Promise<number> {
  const since = Date.now() - days * DAY_MS
  let count = 0
  for (const { path, modified } of index.listNotesMeta()) {
    if (!/\.(?:md|markdown)$/.test(path) || (modified ?? 0) < since) continue
    await keepTurnShort()
    try {
      const tasks = index.parseTasksFromContent(readFileSync(path, 'utf8'), path)
      if (tasks.length === 0) continue
      await getTransactionScope(index.getDb()).step(() => index.ingestTaskLinesForNote(path, tasks, modified!))
      count += tasks.length
    } catch (error) {
      console.error(`[ActionItems] Backfill error for ${path}:`, error)
    }
  }
  return count
}
