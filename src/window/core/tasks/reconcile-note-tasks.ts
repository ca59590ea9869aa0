import type { SqlValue } from '#shared/channels/index.ts'
import { normalizeCreatedAtInline, type ParsedNoteTask } from '#shared/markdown/index.ts'
import {
  hashTask,
  matchTasksToRows,
  TASK_LINE_COLUMNS,
  taskLineValues,
  type ActionItem,
  type HashedTask,
  type TaskLineValues,
} from '#shared/tasks/index.ts'
import type { BatchStatement, RuntimeDatabase } from '../runtime/database.ts'

export interface NoteReconcileResult {
  insertedIds: string[]
  updatedIds: string[]
  removedIds: string[]
  /** The same list as `removedIds`. */
  orphanedIds: string[]
}

const columnsOf = (values: object) => Object.keys(values)

function insertion(values: Record<string, SqlValue>): BatchStatement {
  const columns = columnsOf(values)
  const sql = `INSERT INTO action_items (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`
  return { kind: 'run', sql, params: Object.values(values) }
}

function update(id: string, values: Record<string, SqlValue>): BatchStatement {
  const sql = `UPDATE action_items SET ${columnsOf(values)
    .map((column) => `${column} = ?`)
    .join(', ')} WHERE id = ?`
  return { kind: 'run', sql, params: [...Object.values(values), id] }
}

/** Returns when the task was begun and finished, as its row or its line says. */
function timesOf(task: HashedTask, values: TaskLineValues, now: string, row?: ActionItem) {
  const finished = () => row?.completed_at ?? normalizeCreatedAtInline(task.completedAtInline) ?? now
  return {
    started_at: row?.started_at ?? (values.status === 'in_progress' ? now : null),
    completed_at: values.status === 'done' || values.status === 'cancelled' ? finished() : null,
    updated_at: now,
  }
}

/** In the order in which the indexer reads them, too: of two rows that fit equally well, a task takes the first. */
export const rowsOfNote = (db: Pick<RuntimeDatabase, 'query'>, notePath: string) =>
  db.query<ActionItem>("SELECT * FROM action_items WHERE note_path = ? AND source_type IS NOT 'board' ORDER BY rowid", [
    notePath,
  ])

/** Brings the rows of a note in line with its tasks, by the rules of the main process's indexer. */
export function reconcileNoteTasks(
  database: RuntimeDatabase,
  notePath: string,
  noteTasks: readonly ParsedNoteTask[],
): Promise<NoteReconcileResult> {
  const tasks = noteTasks.map(hashTask)
  return database.transaction(async (db) => {
    const rows = await rowsOfNote(db, notePath)
    const now = new Date().toISOString()
    const matches = matchTasksToRows(tasks, rows)
    const insertedIds: string[] = []
    const updatedIds: string[] = []
    const statements: BatchStatement[] = []
    for (const task of tasks) {
      const values = taskLineValues(task)
      const row = matches.get(task)
      if (!row) {
        const id = crypto.randomUUID()
        insertedIds.push(id)
        statements.push(
          insertion({
            id,
            note_path: notePath,
            original_note_path: notePath,
            source: 'markdown',
            created_at: normalizeCreatedAtInline(task.createdAtInline) ?? now,
            ...values,
            ...timesOf(task, values, now),
          }),
        )
      } else if (TASK_LINE_COLUMNS.some((column) => row[column] !== values[column])) {
        updatedIds.push(row.id)
        statements.push(update(row.id, { ...values, ...timesOf(task, values, now, row) }))
      }
    }
    const kept = new Set(matches.values())
    const removedIds = rows.filter((row) => !kept.has(row)).map(({ id }) => id)
    for (const id of removedIds)
      statements.push({ kind: 'run', sql: 'DELETE FROM action_items WHERE id = ?', params: [id] })
    if (statements.length) await db.batch(statements)
    return { insertedIds, updatedIds, removedIds, orphanedIds: removedIds }
  })
}
