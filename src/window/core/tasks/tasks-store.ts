import { create } from 'zustand'
import type { ActionItem } from '#shared/tasks/index.ts'
import { withTaskChanges } from './task-map.ts'

export interface TasksState {
  /** Every task of the vault by its row's id. Replaced with each change, never changed itself. */
  tasks: ReadonlyMap<string, ActionItem>
  isLoadingTasks: boolean
  digestBadge: boolean
  setTasks(tasks: ReadonlyMap<string, ActionItem>): void
  /** Null removes a task. */
  changeTasks(changes: Iterable<readonly [id: string, task: ActionItem | null]>): void
  /** For work that changes many tasks: until it is done, the lists are updated only a few times a second. */
  gatherChanges<Result>(work: () => Promise<Result>): Promise<Result>
  upsertTask(task: ActionItem): void
  removeTaskFromStore(id: string): void
  setLoading(isLoading: boolean): void
  setDigestBadge(shown: boolean): void
  reset(): void
}

const EMPTY = { tasks: new Map<string, ActionItem>(), isLoadingTasks: false, digestBadge: false }

/** Drawing long lists anew takes longer than changing a note. */
const GATHER_MS = 200

const createTasksStore = () =>
  create<TasksState>((set, get) => {
    const waiting = new Map<string, ActionItem | null>()
    let works = 0
    let timer: ReturnType<typeof setTimeout> | undefined

    function show() {
      clearTimeout(timer)
      timer = undefined
      const { tasks } = get()
      const changed = withTaskChanges(tasks, waiting)
      if (changed !== tasks) set({ tasks: changed })
      waiting.clear()
    }

    return {
      ...EMPTY,
      setTasks: (tasks) => set({ tasks }),
      changeTasks(changes) {
        for (const [id, task] of changes) waiting.set(id, task)
        if (works === 0) show()
        else timer ??= setTimeout(show, GATHER_MS)
      },
      async gatherChanges(work) {
        works++
        try {
          return await work()
        } finally {
          if (--works === 0) show()
        }
      },
      upsertTask: (task) => get().changeTasks([[task.id, task]]),
      removeTaskFromStore: (id) => get().changeTasks([[id, null]]),
      setLoading: (isLoadingTasks) => set({ isLoadingTasks }),
      setDigestBadge: (digestBadge) => set({ digestBadge }),
      reset() {
        waiting.clear()
        set(EMPTY)
      },
    }
  })

export type TasksStore = ReturnType<typeof createTasksStore>

export const tasksStore = createTasksStore()
