import type { ParsedNoteTask } from '#shared/markdown'
import type { ActionItem } from '#shared/tasks'

/** A task as a note has it now, with the hash of its text. */
export interface HashedTask extends ParsedNoteTask {
  contentHash: string
}

function group<Key>(rows: readonly ActionItem[], keysOf: (row: ActionItem) => (Key | null)[]): Map<Key, ActionItem[]> {
  const groups = new Map<Key, ActionItem[]>()
  for (const row of rows) {
    for (const key of new Set(keysOf(row))) {
      if (key === null) continue
      const members = groups.get(key)
      if (members) members.push(row)
      else groups.set(key, [row])
    }
  }
  return groups
}

/**
 * Finds the stored row of each task: by its id wherever it went, by its text when the line moved, by its line when the
 * text was changed in place. Tasks without an entry are new; rows that no task took are gone.
 */
export function matchTasksToRows(
  tasks: readonly HashedTask[],
  rows: readonly ActionItem[],
): Map<HashedTask, ActionItem> {
  const matches = new Map<HashedTask, ActionItem>()
  const taken = new Set<ActionItem>()
  const take = (task: HashedTask, row: ActionItem | undefined) => {
    if (!row) return
    matches.set(task, row)
    taken.add(row)
  }
  const free = (members: ActionItem[] | undefined) => members?.find((row) => !taken.has(row))

  const byId = group(rows, (row) => [row.task_id, row.id])
  for (const task of tasks) if (task.taskId) take(task, free(byId.get(task.taskId)))

  const byHash = group(rows, (row) => [row.content_hash])
  for (const task of tasks) {
    if (matches.has(task)) continue
    const distance = (row: ActionItem) => Math.abs((row.line_number ?? 0) - task.lineNumber)
    let nearest: ActionItem | undefined
    for (const row of byHash.get(task.contentHash) ?? []) {
      if (!taken.has(row) && (!nearest || distance(row) < distance(nearest))) nearest = row
    }
    take(task, nearest)
  }

  const byLine = group(rows, (row) => [row.line_number])
  for (const task of tasks) if (!matches.has(task)) take(task, free(byLine.get(task.lineNumber)))
  return matches
}
