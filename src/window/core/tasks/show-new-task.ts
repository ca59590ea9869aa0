import { parseTasksOfNote, taskExclusionOf } from '#shared/markdown/index.ts'
import { hashTask, taskLineValues, type ActionItem } from '#shared/tasks/index.ts'
import { changedTaskIds } from './task-map.ts'
import type { TasksStore } from './tasks-store.ts'

interface ShowNewTaskOptions {
  store: TasksStore
  getSettings(): Record<string, unknown>
  vaultDir(): string | null
}

let count = 0

interface NewTask {
  /** Under which the lists show it. */
  id: string
  /** Resolves to the task's own row, which takes its place. Null if none has come by the end. */
  row: Promise<ActionItem | null>
  end(): void
}

/** Shows a task that is still to be written to its note. Returns null if the note's tasks don't count. */
export function showNewTask(
  { store, getSettings, vaultDir }: ShowNewTaskOptions,
  line: string,
  path: string,
): NewTask | null {
  const [task] = parseTasksOfNote(line, path, taskExclusionOf(getSettings(), vaultDir()))
  if (!task) return null
  const now = new Date().toISOString()
  const row: ActionItem = {
    ...taskLineValues(hashTask(task)),
    id: `new:${++count}`,
    note_path: path,
    line_number: null,
    created_at: now,
    started_at: null,
    completed_at: null,
    updated_at: now,
    original_note_path: null,
    source: null,
    source_type: null,
  }
  const endShowing = store.getState().holdChanges([[row.id, () => row]])
  let tell: (own: ActionItem | null) => void
  const ownRow = new Promise<ActionItem | null>((resolve) => (tell = resolve))
  const end = (own: ActionItem | null = null) => {
    stop()
    endShowing(false)
    tell(own)
  }
  const stop = store.subscribe(({ tasks }, { tasks: before }) => {
    const isOwn = (id: string) => {
      const one = tasks.get(id)
      return id !== row.id && !before.has(id) && one?.note_path === path && one.text === row.text
    }
    // A short list is a new map after each change.
    const own = [...(changedTaskIds(before, tasks) ?? tasks.keys())].find(isOwn)
    if (own !== undefined) end(tasks.get(own))
  })
  return { id: row.id, row: ownRow, end: () => end() }
}
