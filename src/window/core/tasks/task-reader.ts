import type { ActionItem } from '#shared/tasks/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { withTaskChanges, type TaskMap } from './task-map.ts'

/** More rows in one answer would hold up both processes. */
const AT_ONCE = 500

type Db = Pick<RuntimeDatabase, 'query'>

interface Reading {
  /** The number of the last change that it holds. */
  turn: number
  /** Makes what the index holds out of what the window has. */
  update(tasks: TaskMap): TaskMap
}

/** What has changed since, or null when the index no longer knows. */
async function readChanges(db: Db, since: number): Promise<Reading | null> {
  const changes = new Map<string, ActionItem | null>()
  for (let last = since; ;) {
    const rows = await db.query<ActionItem & { turn: number; changed_id: string }>(
      `SELECT * FROM task_changes LEFT JOIN action_items ON id = changed_id AND status <> 'orphaned'
        WHERE turn > ? ORDER BY turn LIMIT ${AT_ONCE}`,
      [last],
    )
    for (const { turn, changed_id: id, ...task } of rows) {
      if (turn !== ++last) return null
      changes.set(id, task.id === null ? null : task)
    }
    if (rows.length < AT_ONCE) return { turn: last, update: (tasks) => withTaskChanges(tasks, changes) }
  }
}

async function readAll(db: Db): Promise<Reading> {
  const [latest] = await db.query<{ turn: number }>('SELECT max(turn) AS turn FROM task_changes')
  const all = new Map<string, ActionItem>()
  for (let last = 0; ;) {
    const rows = await db.query<ActionItem & { place: number }>(
      `SELECT rowid AS place, * FROM action_items WHERE rowid > ? AND status <> 'orphaned' ORDER BY rowid LIMIT ${AT_ONCE}`,
      [last],
    )
    for (const row of rows) all.set(row.id, row)
    if (rows.length < AT_ONCE) break
    last = rows.at(-1)!.place
  }
  // Others have gone on writing meanwhile.
  const later = await readChanges(db, latest!.turn)
  return later ? { turn: later.turn, update: () => later.update(all) } : readAll(db)
}

/** Reads every task that is not orphaned; from the turn of an earlier reading on, only what has changed. */
export const readTasks = async (db: Db, since: number | null): Promise<Reading> =>
  (since !== null && (await readChanges(db, since))) || readAll(db)
