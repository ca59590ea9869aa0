import type { ActionItem } from '#shared/tasks/index.ts'
import type { TasksPort } from './tasks-port.ts'
import type { TasksStore } from './tasks-store.ts'

const FRAME_MS = 16

/** Updates the lists when another window or the index changes tasks. The many events of one save become one update. */
export function followTaskEvents(port: TasksPort, store: TasksStore): () => void {
  const waiting = new Map<string, ActionItem | null>()
  let timer: ReturnType<typeof setTimeout> | undefined
  function update() {
    timer = undefined
    store.getState().changeTasks(waiting)
    waiting.clear()
  }
  const change = (id: string, task: ActionItem | null) => {
    waiting.set(id, task)
    // A timer, since hidden windows get no animation frames.
    timer ??= setTimeout(update, FRAME_MS)
  }
  const removers = [port.onTaskChanged((task) => change(task.id, task)), port.onTaskRemoved((id) => change(id, null))]
  return () => {
    clearTimeout(timer)
    removers.forEach((remove) => remove())
  }
}
