import type { ActionItem } from '#shared/tasks/index.ts'

export type TaskMap = ReadonlyMap<string, ActionItem>
/** Changed tasks by their id; null stands for a deleted one. */
type TaskChanges = ReadonlyMap<string, ActionItem | null>

/** A map with fewer tasks than this is simply copied. */
const FEW = 2000

/** A large map with a few changes laid over it. */
class ChangedTasks implements TaskMap {
  readonly base: TaskMap
  readonly changes: TaskChanges
  readonly size: number

  constructor(base: TaskMap, changes: TaskChanges, size: number) {
    this.base = base
    this.changes = changes
    this.size = size
  }

  get(id: string) {
    return this.changes.has(id) ? (this.changes.get(id) ?? undefined) : this.base.get(id)
  }
  has(id: string) {
    return this.get(id) !== undefined
  }
  *values(): MapIterator<ActionItem> {
    for (const known of this.base.values()) {
      const task = this.changes.get(known.id)
      if (task !== null) yield task ?? known
    }
    for (const task of this.changes.values()) if (task && !this.base.has(task.id)) yield task
  }
  *keys(): MapIterator<string> {
    for (const { id } of this.values()) yield id
  }
  *entries(): MapIterator<[string, ActionItem]> {
    for (const task of this.values()) yield [task.id, task]
  }
  [Symbol.iterator]() {
    return this.entries()
  }
  forEach(take: (task: ActionItem, id: string, tasks: TaskMap) => void) {
    for (const task of this.values()) take(task, task.id, this)
  }
}

const NO_CHANGES: TaskChanges = new Map()
const partsOf = (tasks: TaskMap) => (tasks instanceof ChangedTasks ? tasks : { base: tasks, changes: NO_CHANGES })

/** Returns the same map if nothing changes. It doesn't copy a large one, since each new line in a note changes tasks. */
export function withTaskChanges(tasks: TaskMap, given: Iterable<readonly [string, ActionItem | null]>): TaskMap {
  const news = [...new Map(given)].filter(([id, task]) => task || tasks.has(id))
  if (!news.length) return tasks
  const { base, changes: earlier } = partsOf(tasks)
  const changes = new Map(earlier)
  let { size } = tasks
  for (const [id, task] of news) {
    changes.set(id, task)
    size += Number(task !== null) - Number(tasks.has(id))
  }
  if (base.size > FEW && changes.size < base.size / 8) return new ChangedTasks(base, changes, size)
  const whole = new Map(base)
  for (const [id, task] of changes) {
    if (task) whole.set(id, task)
    else whole.delete(id)
  }
  return whole
}

/** Returns the ids under which two maps differ. Null if finding them would need a comparison of all tasks. */
export function changedTaskIds(before: TaskMap, after: TaskMap): string[] | null {
  const [one, other] = [partsOf(before), partsOf(after)]
  if (one.base !== other.base) return null
  return [...new Set([...one.changes.keys(), ...other.changes.keys()])].filter((id) => before.get(id) !== after.get(id))
}
