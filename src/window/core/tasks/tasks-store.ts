import { create } from 'zustand'
import type { ActionItem } from '#shared/tasks/index.ts'
import { createPendingChanges } from '../lib/pending-changes.ts'
import { withTaskChanges, type TaskMap } from './task-map.ts'

type TaskRow = ActionItem | null
/** Null stands for a task that isn't there, or no longer. */
type RowChange = readonly [id: string, change: (row: TaskRow) => TaskRow]

export interface TasksState {
  /**
   * Every task of the vault by its row's id, with what the user has changed and no note holds yet. Replaced with each
   * change, never changed itself.
   */
  tasks: ReadonlyMap<string, ActionItem>
  isLoadingTasks: boolean
  digestBadge: boolean
  setTasks(tasks: ReadonlyMap<string, ActionItem>): void
  /** Takes over rows as the index has them. Null removes a task. */
  changeTasks(changes: Iterable<readonly [id: string, task: ActionItem | null]>): void
  /** Takes over a reading of many rows. */
  readTasks(update: (tasks: TaskMap) => TaskMap, isLoadingTasks: boolean): void
  /**
   * Shows changes whose notes are still to be written. Call the returned function once they are, or could not be. The
   * lists then show the rows of the index.
   */
  holdChanges(changes: readonly RowChange[]): (isWritten: boolean) => void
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
    const waiting = new Map<string, TaskRow>()
    let works = 0
    let timer: ReturnType<typeof setTimeout> | undefined
    const pending = createPendingChanges<string, TaskRow>()
    /** Tasks with pending changes, as the index has them. */
    const indexed = new Map<string, TaskRow>()

    function show() {
      clearTimeout(timer)
      timer = undefined
      const { tasks } = get()
      const changed = withTaskChanges(tasks, waiting)
      if (changed !== tasks) set({ tasks: changed })
      waiting.clear()
    }

    function showRows(rows: Iterable<readonly [string, TaskRow]>) {
      for (const [id, row] of rows) waiting.set(id, pending.applyTo(id, row))
      if (works === 0) show()
      else timer ??= setTimeout(show, GATHER_MS)
    }

    const latest = (id: string): TaskRow => (waiting.has(id) ? waiting.get(id)! : (get().tasks.get(id) ?? null))

    return {
      ...EMPTY,
      setTasks: (tasks) => set({ tasks }),
      changeTasks(changes) {
        const rows = [...changes]
        for (const [id, row] of rows) if (indexed.has(id)) indexed.set(id, row)
        showRows(rows)
      },
      readTasks(update, isLoadingTasks) {
        const { tasks } = get()
        const read = update(tasks)
        // What the reading has left as it was is shown with its changes already.
        const news = [...indexed.keys()].filter((id) => read.get(id) !== tasks.get(id))
        for (const id of news) indexed.set(id, read.get(id) ?? null)
        const changed = news.map((id) => [id, pending.applyTo(id, indexed.get(id)!)] as const)
        set({ tasks: withTaskChanges(read, changed), isLoadingTasks })
      },
      holdChanges(changes) {
        const before = new Map(changes.map(([id]) => [id, indexed.has(id) ? indexed.get(id)! : latest(id)]))
        for (const [id, row] of before) indexed.set(id, row)
        const end = pending.add(changes)
        showRows(before)
        return (isWritten) => {
          end()
          const rows = new Map<string, TaskRow>()
          for (const [id, change] of changes) {
            // Another vault may have been opened meanwhile.
            if (!indexed.has(id)) continue
            const row = indexed.get(id)!
            // Without a new row, the index could not follow yet, for instance on a full disk.
            rows.set(id, isWritten && row === before.get(id) ? change(row) : row)
            if (pending.has(id)) indexed.set(id, rows.get(id)!)
            else indexed.delete(id)
          }
          showRows(rows)
        }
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
        indexed.clear()
        set(EMPTY)
      },
    }
  })

export type TasksStore = ReturnType<typeof createTasksStore>

export const tasksStore = createTasksStore()
