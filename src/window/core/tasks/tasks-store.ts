import { create } from 'zustand'
import type { ActionItem } from '#shared/tasks/index.ts'
import { withTaskChanges } from './task-map.ts'

export interface TasksState {
  /** Every task of the vault by its row's id. Replaced with each change, never changed itself. */
  tasks: ReadonlyMap<string, ActionItem>
  isLoadingTasks: boolean
  digestBadge: boolean
  setTasks(tasks: ReadonlyMap<string, ActionItem>): void
  /** Null takes a task out. */
  changeTasks(changes: Iterable<readonly [id: string, task: ActionItem | null]>): void
  upsertTask(task: ActionItem): void
  removeTaskFromStore(id: string): void
  setLoading(isLoading: boolean): void
  setDigestBadge(shown: boolean): void
  reset(): void
}

const EMPTY = { tasks: new Map<string, ActionItem>(), isLoadingTasks: false, digestBadge: false }

const createTasksStore = () =>
  create<TasksState>((set, get) => ({
    ...EMPTY,
    setTasks: (tasks) => set({ tasks }),
    changeTasks: (changes) => set(({ tasks }) => ({ tasks: withTaskChanges(tasks, changes) })),
    upsertTask: (task) => get().changeTasks([[task.id, task]]),
    removeTaskFromStore: (id) => get().changeTasks([[id, null]]),
    setLoading: (isLoadingTasks) => set({ isLoadingTasks }),
    setDigestBadge: (digestBadge) => set({ digestBadge }),
    reset: () => set(EMPTY),
  }))

export type TasksStore = ReturnType<typeof createTasksStore>

export const tasksStore = createTasksStore()
