import type { Pages } from '../channels/index.ts'
import type { IndexDatabase } from '../database/index.ts'

const TRAILING_MS = 100

/** Tells every window which tasks the indexing of a note has changed. */
export function createTaskBroadcasts(index: Pick<IndexDatabase, 'getActionItemById'>, pages: Pages) {
  const listChanged = () => pages.broadcast('action-items-changed', { notePath: '' })
  let trailing: NodeJS.Timeout | undefined

  return (_notePath: string, changes: { insertedIds: string[]; updatedIds: string[]; orphanedIds: string[] }): void => {
    const { insertedIds, updatedIds, orphanedIds } = changes
    const written = [...insertedIds, ...updatedIds]
    if (pages.all().length > 0) {
      for (const id of written) {
        const task = index.getActionItemById(id)
        if (task) pages.broadcast('task-changed', { task })
      }
      if (written.length > 0) listChanged()
      for (const id of orphanedIds) pages.broadcast('task-removed', { id })
      if (orphanedIds.length > 0) listChanged()
    }
    clearTimeout(trailing)
    trailing = setTimeout(listChanged, TRAILING_MS)
    trailing.unref()
  }
}
