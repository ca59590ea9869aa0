import type { Pages } from '../channels/index.ts'
import type { IndexDatabase } from '../database/index.ts'

const TRAILING_MS = 100
/** So many changes at once come from indexing a vault: windows then read their lists anew now and then. */
const FEW_TASKS = 100
const BULK_MS = 1000

/** Tells every window which tasks the indexing of a note has changed. */
export function createTaskBroadcasts(index: Pick<IndexDatabase, 'getActionItemById'>, pages: Pick<Pages, 'broadcast'>) {
  const listChanged = () => pages.broadcast('action-items-changed', { notePath: '' })
  let trailing: NodeJS.Timeout | undefined
  let told = 0

  function listChangedIn(ms: number): void {
    clearTimeout(trailing)
    trailing = setTimeout(() => {
      told = 0
      listChanged()
    }, ms)
    trailing.unref()
  }

  return (_notePath: string, changes: { insertedIds: string[]; updatedIds: string[]; orphanedIds: string[] }): void => {
    const { insertedIds, updatedIds, orphanedIds } = changes
    const written = [...insertedIds, ...updatedIds]
    if (told > FEW_TASKS) return
    told += written.length + orphanedIds.length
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
