import { LONG_READ } from '#shared/database/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { withTaskChanges, type TaskMap } from './task-map.ts'
import type { TaskPart } from '#shared/tasks'

/** Reading more rows at once would block both processes. */
const AT_ONCE = 500

type Db = Pick<RuntimeDatabase, 'query'>

export interface Reading {
  /** The number of the last change that it holds. */
  turn: number
  /** True if the window has every task after this update. */
  isWhole?: boolean
  /** Brings the window's tasks up to date with the index. */
  update(tasks: TaskMap): TaskMap
}

/** Reads what has changed since a turn. Returns null if the index has forgotten changes that far back. */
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

async function latestTurn(db: Db): Promise<number> {
  const [latest] = await db.query<{ turn: number }>('SELECT max(turn) AS turn FROM task_changes')
  return latest!.turn
}

async function readRows(db: Db, { condition, values, isLong }: TaskPart): Promise<Map<string, ActionItem>> {
  const found = new Map<string, ActionItem>()
  for (let last = 0; ;) {
    const rows = await db.query<ActionItem & { place: number }>(
      `${isLong ? LONG_READ : ''} SELECT rowid AS place, * FROM action_items
        WHERE rowid > ? AND status <> 'orphaned' AND (${condition}) ORDER BY rowid LIMIT ${AT_ONCE}`,
      [last, ...values],
    )
    for (const row of rows) found.set(row.id, row)
    if (rows.length < AT_ONCE) return found
    last = rows.at(-1)!.place
  }
}

async function readAll(db: Db): Promise<Reading> {
  const turn = await latestTurn(db)
  const all = await readRows(db, { condition: 'TRUE', values: [] })
  // The index may have changed while these rows were being read.
  const later = await readChanges(db, turn)
  return later ? { turn: later.turn, isWhole: true, update: () => later.update(all) } : readAll(db)
}

/** Reads every task that is not orphaned; from the turn of an earlier reading on, only what has changed. */
export const readTasks = async (db: Db, since: number | null): Promise<Reading> =>
  (since !== null && (await readChanges(db, since))) || readAll(db)

/** Adds some tasks to those that the window has, and what has changed since. */
export async function readTaskPart(db: Db, since: number | null, part: TaskPart): Promise<Reading> {
  const turn = since ?? (await latestTurn(db))
  const rows = await readRows(db, part)
  const later = await readChanges(db, turn)
  return later ? { ...later, update: (tasks) => later.update(withTaskChanges(tasks, rows)) } : readAll(db)
}
