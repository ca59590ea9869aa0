import { parseTasksOfNote, taskExclusionOf } from '#shared/markdown/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { reconcileNoteTasks } from './reconcile-note-tasks.ts'
import { taskRepository } from './task-repository.ts'
import type { TasksPort } from './tasks-port.ts'
import type { TasksStore } from './tasks-store.ts'

export interface TaskRefreshOptions {
  db: RuntimeDatabase
  store: TasksStore
  getPort(): TasksPort
  getSettings(): Record<string, unknown>
}

/** Has rows, lists and other windows follow a note whose tasks have changed. */
export function createTaskRefresh({ db, store, getPort, getSettings }: TaskRefreshOptions) {
  return async (notePath: string, content: string): Promise<void> => {
    const tasks = parseTasksOfNote(content, notePath, taskExclusionOf(getSettings()))
    const { insertedIds, updatedIds } = await reconcileNoteTasks(db, notePath, tasks)
    const rows = await taskRepository.forNote(db, notePath)

    const changes = new Map<string, ActionItem | null>(rows.map((row) => [row.id, row]))
    for (const { id, note_path } of store.getState().tasks.values()) {
      if (note_path !== notePath || changes.has(id)) continue
      changes.set(id, null)
      getPort().broadcastRemoved(id)
    }
    const changed = new Set([...insertedIds, ...updatedIds])
    for (const row of rows) if (changed.has(row.id)) getPort().broadcastChanged(row)
    store.getState().changeTasks(changes)
  }
}
