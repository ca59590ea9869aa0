import type { Pages } from '../channels/index.ts'
import type { IndexDatabase } from '../database/index.ts'

const TRAILING_MS = 100
/**
 * More changes at once come from indexing a vault. Until it ends, windows only reload their lists from time to time.
 */
const FEW_TASKS = 100
const BULK_MS = 2000

/** Notifies every window which tasks the indexing of a note has changed. */
export function createTaskBroadcasts(index: Pick<IndexDatabase, 'getActionItemById'>, pages: Pick<Pages, 'broadcast'>) {
  const listChanged = () => pages.broadcast('action-items-changed', { notePath: '' })
  let trailing: NodeJS.Timeout | undefined
  let told = 0
  let isMore = false

  function listChangedIn(ms: number): void {
    clearTimeout(trailing)
    trailing = setTimeout(() => {
      listChanged()
      if (isMore) listChangedIn(BULK_MS)
      else told = 0
      isMore = false
    }, ms)
    trailing.unref()
  }

  return (_notePath: string, changes: { insertedIds: string[]; updatedIds: string[]; orphanedIds: string[] }): void => {
    const { insertedIds, updatedIds, orphanedIds } = changes
    const written = [...insertedIds, ...updatedIds]
    const count = written.length + orphanedIds.length
    if (told > FEW_TASKS) {
      isMore ||= count > 0
      return
    }
    told += count
    for (const id of written) {
      const task = index.getActionItemById(id)
      if (task) pages.broadcast('task-changed', { task })
    }
    if (written.length > 0) listChanged()
    for (const id of orphanedIds) pages.broadcast('task-removed', { id })
    if (orphanedIds.length > 0) listChanged()
    listChangedIn(told > FEW_TASKS ? BULK_MS : TRAILING_MS)
  }
}
