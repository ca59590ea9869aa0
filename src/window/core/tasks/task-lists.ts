/** The window's lists of tasks, as far as files, settings and vaults make them change. */
export interface TaskLists {
  loadAll(): Promise<unknown>
  /** Empties them for another vault. */
  reset(): void
}

let registered: TaskLists | undefined

export function registerTaskLists(lists: TaskLists): void {
  registered = lists
}

export const taskLists: TaskLists = {
  loadAll: async () => registered?.loadAll(),
  reset: () => registered?.reset(),
}
