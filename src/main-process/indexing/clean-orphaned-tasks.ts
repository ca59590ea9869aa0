import { getTransactionScope, type IndexDatabase } from '../database/index.ts'

const KEPT_DAYS = 30

/** Never fails: the next day or start tries again. */
export async function cleanOrphanedTasks(index: IndexDatabase, when = ''): Promise<void> {
  try {
    const count = await getTransactionScope(index.getDb()).step(() => index.cleanupOrphanedItems(KEPT_DAYS))
    if (count > 0) console.log(`[Tasks] Cleaned up ${count} orphaned tasks${when}`)
  } catch (error) {
    console.error('[Tasks] Error cleaning orphaned tasks:', error)
  }
}
