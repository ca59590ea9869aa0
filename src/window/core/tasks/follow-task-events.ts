import type { ActionItem } from '#shared/tasks/index.ts'
import type { TasksPort } from './tasks-port.ts'
import type { TasksStore } from './tasks-store.ts'

const FRAME_MS = 16

/** Has the lists follow what others change. Saving a long note tells of many tasks, which are one update. */
export function followTaskEvents(port: TasksPort, store: TasksStore): () => void {
  const waiting = new Map<string, ActionItem | null>()
  let timer: ReturnType<typeof setTimeout> | undefined
  function update() {
    timer = undefined
    store.getState().changeTasks(waiting)
    waiting.clear()
  }
  const change = (tasks: readonly ActionItem[], removedIds: readonly string[]) => {
    for (const id of removedIds) waiting.set(id, null)
    for (const task of tasks) waiting.set(task.id, task)
    // Hidden windows get no frames.
    timer ??= setTimeout(update, FRAME_MS)
  }
  const removers = [
    port.onTaskChanged((task) => change([task], [])),
    port.onTaskRemoved((id) => change([], [id])),
    port.onTaskChanges(change),
  ]
  return () => {
    clearTimeout(timer)
    removers.forEach((remove) => remove())
  }
}
