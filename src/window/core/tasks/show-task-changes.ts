import type { ActionItem } from '#shared/tasks/index.ts'
import { getTasksPort } from './tasks-port.ts'
import { tasksStore } from './tasks-store.ts'

/** Updates the lists of this window and of others with rows that were written elsewhere; null stands for a deleted one. */
export function showTaskChanges(changes: ReadonlyMap<string, ActionItem | null>): void {
  if (!changes.size) return
  tasksStore.getState().changeTasks(changes)
  const rows = [...changes.values()].filter((row) => row !== null)
  const removedIds = [...changes.keys()].filter((id) => !changes.get(id))
  if (removedIds.length) getTasksPort().broadcastRemoved(...removedIds)
  if (rows.length) getTasksPort().broadcastChanged(...rows)
}
