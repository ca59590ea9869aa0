import { create } from 'zustand'
import type { ActionItem } from '#shared/tasks/index.ts'

export interface TasksState {
  /** Every task of the vault by its row's id. Replaced with each change, never changed itself. */
  tasks: ReadonlyMap<string, ActionItem>
  isLoadingTasks: boolean
  digestBadge: boolean
  setTasks(tasks: ReadonlyMap<string, ActionItem>): void
  upsertTask(task: ActionItem): void
  removeTaskFromStore(id: string): void
  setLoading(isLoading: boolean): void
  setDigestBadge(shown: boolean): void
  reset(): void
}

const EMPTY = { tasks: new Map<string, ActionItem>(), isLoadingTasks: false, digestBadge: false }

export const createTasksStore = () =>
  create<TasksState>((set) => ({
    ...EMPTY,
    setTasks: (tasks) => set({ tasks }),
    upsertTask: (task) => set(({ tasks }) => ({ tasks: new Map(tasks).set(task.id, task) })),
    removeTaskFromStore: (id) =>
      set((state) => {
        if (!state.tasks.has(id)) return state
        const tasks = new Map(state.tasks)
        tasks.delete(id)
        return { tasks }
      }),
    setLoading: (isLoadingTasks) => set({ isLoadingTasks }),
    setDigestBadge: (digestBadge) => set({ digestBadge }),
    reset: () => set(EMPTY),
  }))

export type TasksStore = ReturnType<typeof createTasksStore>

export const tasksStore = createTasksStore()
