import { randomUUID } from 'node:crypto'
import { isAbsolute, join } from 'node:path'
import { cleanTaskText, normalizeCreatedAtInline, type ParsedNoteTask } from '#shared/markdown'
import {
  hashTask,
  matchTasksToRows,
  TASK_LINE_COLUMNS,
  taskLineValues,
  type ActionItem,
  type ListedActionItem,
  type TaskReconcileResult,
} from '#shared/tasks'
import { updateTaskInMarkdown } from '../task-checkbox.ts'
import type { Connection } from '../types.ts'
import { type InsertRow, inTransaction, prepareOnFirstUse } from './prepared.ts'

export type PostReconcileCallback = (notePath: string, result: TaskReconcileResult) => void

export interface DashboardActionItem extends ListedActionItem {
  note_bucket: string | null
  dashboard_group: 'needs_attention' | 'in_progress' | 'open'
  sort_priority: number
}

export interface DashboardActionItems {
  needsAttention: DashboardActionItem[]
  inProgress: DashboardActionItem[]
  open: DashboardActionItem[]
  /** The full numbers, before the lists were shortened. */
  counts: { needsAttention: number; inProgress: number; open: number; total: number }
}

interface ActionItemsSummary {
  total: number
  open: number
  done: number
  overdue: number
  stale: number
}

export interface ActionItemMetaChange {
  priority?: string | null
  due_date?: string | null
  status?: string
  text?: string | null
}

export type ActionItemRow = Omit<ActionItem, 'source_type' | 'synced_at' | 'file_mtime_at_write'>

const DASHBOARD_LIST = 5
export const IS_OPEN_TASK = "checked = 0 AND status IN ('open', 'in_progress')"
const LISTED = "SELECT *, CAST(julianday('now') - julianday(created_at) AS INTEGER) AS days_open FROM action_items"

/** With the number of tasks as its parameter. */
const LIST_OPEN_TASKS = `${LISTED} WHERE ${IS_OPEN_TASK} ORDER BY
  CASE priority WHEN 'urgent' THEN 0 WHEN 'high' THEN 1 WHEN 'medium' THEN 2 WHEN 'low' THEN 3 ELSE 4 END,
  created_at DESC LIMIT ?`
export const listOpenTasksWhere = (condition: string) => `${LISTED} WHERE ${IS_OPEN_TASK} AND ${condition}`
/** Tasks due today count too. */
export const LIST_OVERDUE_TASKS = `${LISTED} WHERE ${IS_OPEN_TASK} AND due_date <= datetime('now', 'localtime') ORDER BY due_date`

const DASHBOARD = `
  SELECT *, CASE
      WHEN sort_priority < 4 THEN 'needs_attention' WHEN sort_priority = 4 THEN 'in_progress' ELSE 'open'
    END AS dashboard_group
  FROM (
    SELECT task.*, notes.bucket AS note_bucket,
      CAST(julianday('now') - julianday(task.created_at) AS INTEGER) AS days_open,
      CASE
        WHEN date(task.due_date) < date('now', 'localtime') THEN 0
        WHEN task.priority = 'urgent' THEN 1
        WHEN date(task.due_date) = date('now', 'localtime') THEN 2
        WHEN task.priority = 'high' THEN 3
        WHEN task.status = 'in_progress' THEN 4
        ELSE 5
      END AS sort_priority
    FROM action_items AS task JOIN notes ON notes.path = task.note_path
    WHERE task.checked = 0 AND task.status IN ('open', 'in_progress') AND (
      notes.bucket IN ('inbox', 'active') OR task.priority IN ('urgent', 'high')
      OR date(task.due_date) <= date('now', 'localtime') OR task.status = 'in_progress')
  )
  ORDER BY sort_priority, due_date, created_at DESC`

const ROW_COLUMNS = [
  'id',
  'note_path',
  ...TASK_LINE_COLUMNS,
  'created_at',
  'started_at',
  'completed_at',
  'updated_at',
  'original_note_path',
  'source',
] as const

const INSERT = `INSERT INTO action_items (${ROW_COLUMNS.join(', ')})
  VALUES (${ROW_COLUMNS.map(() => '?').join(', ')})`

const REPLACED = ROW_COLUMNS.slice(ROW_COLUMNS.indexOf('note_path'))
  .filter((column) => !['created_at', 'original_note_path', 'source'].includes(column))
  .map((column) =>
    ['task_id', 'started_at', 'completed_at'].includes(column)
      ? `${column} = COALESCE(excluded.${column}, ${column})`
      : `${column} = excluded.${column}`,
  )

const UPDATE_FROM_LINE = `UPDATE action_items SET
  ${TASK_LINE_COLUMNS.map((column) => `${column} = @${column}`).join(', ')},
  started_at = CASE WHEN @status = 'in_progress' THEN COALESCE(started_at, @now) ELSE started_at END,
  completed_at = CASE WHEN @status IN ('done', 'cancelled') THEN COALESCE(completed_at, @now) END,
  updated_at = @now
  WHERE id = @id`

const UPDATE_META = `UPDATE action_items SET
  priority = CASE WHEN @setsPriority THEN @priority ELSE priority END,
  due_date = CASE WHEN @setsDueDate THEN @dueDate ELSE due_date END,
  text = CASE WHEN @setsText THEN @text ELSE text END,
  clean_text = CASE WHEN @setsText THEN @cleanText ELSE clean_text END,
  status = COALESCE(@status, status),
  started_at = CASE WHEN @status = 'in_progress' THEN COALESCE(started_at, CURRENT_TIMESTAMP) ELSE started_at END,
  completed_at =
    CASE WHEN @status IN ('done', 'cancelled') THEN COALESCE(completed_at, CURRENT_TIMESTAMP) ELSE completed_at END,
  updated_at = CURRENT_TIMESTAMP
  WHERE id = @id`

export interface ActionItemsOptions {
  isTaskExcludedPath(path: string): boolean
}

/** The index's mirror of the task lines in notes. Rows of boards share the table and are left alone. */
export function createActionItemsRepository(connection: Connection, { isTaskExcludedPath }: ActionItemsOptions) {
  const sql = prepareOnFirstUse(connection)
  const list = (query: string, ...values: unknown[]) => sql(query).all(...values) as ListedActionItem[]
  const getActionItemById = (id: string) =>
    sql('SELECT * FROM action_items WHERE id = ?').get(id) as ActionItem | undefined

  /** Brings the rows of a note in line with the tasks of its text. */
  const ingestTaskLinesForNote = inTransaction(
    connection,
    (
      notePath: string,
      tasks: readonly ParsedNoteTask[],
      createdFallback?: number | Date,
      insertNew?: InsertRow,
    ): TaskReconcileResult => {
      const hashed = tasks.map(hashTask)
      const insertedIds: string[] = []
      const updatedIds: string[] = []
      const removedIds: string[] = []
      const rows = (
        insertNew
          ? []
          : sql("SELECT * FROM action_items WHERE note_path = ? AND source_type IS NOT 'board' ORDER BY rowid").all(
              notePath,
            )
      ) as ActionItem[]
      const now = new Date().toISOString()
      const matches = matchTasksToRows(hashed, rows)
      for (const task of hashed) {
        const values = taskLineValues(task)
        const row = matches.get(task)
        if (!row) {
          const id = randomUUID()
          const createdAt =
            normalizeCreatedAtInline(task.createdAtInline) ??
            (createdFallback === undefined ? now : new Date(createdFallback).toISOString())
          const startedAt = values.status === 'in_progress' ? now : null
          const completedAt = task.checked ? (normalizeCreatedAtInline(task.completedAtInline) ?? now) : null
          // In the order of the columns: SQLite's names for values would take as long as the row itself.
          const line = TASK_LINE_COLUMNS.map((column) => values[column])
          const write = () =>
            sql(INSERT).run(id, notePath, ...line, createdAt, startedAt, completedAt, now, notePath, 'markdown')
          if (insertNew) insertNew(id, write)
          else write()
          insertedIds.push(id)
        } else if (TASK_LINE_COLUMNS.some((column) => row[column] !== values[column])) {
          sql(UPDATE_FROM_LINE).run({ ...values, id: row.id, now })
          updatedIds.push(row.id)
        }
      }
      const kept = new Set(matches.values())
      for (const row of rows) {
        if (kept.has(row)) continue
        sql('DELETE FROM action_items WHERE id = ?').run(row.id)
        removedIds.push(row.id)
      }
      return { insertedIds, updatedIds, removedIds, orphanedIds: removedIds }
    },
  )

  let postReconcileCallback: PostReconcileCallback | null = null

  return {
    ingestTaskLinesForNote,

    setPostReconcileCallback(callback: PostReconcileCallback): void {
      postReconcileCallback = callback
    },
    /** Reports to the callback, when there is one, what the reconciliation of a note has changed. */
    reportReconciled(notePath: string, result: TaskReconcileResult): void {
      postReconcileCallback?.(notePath, result)
    },

    purgeTasksForExcludedFolders(): { purgedNotePaths: string[]; orphanedCount: number } {
      const paths = sql("SELECT DISTINCT note_path FROM action_items WHERE status <> 'archived'")
        .pluck()
        .all() as string[]
      const purgedNotePaths: string[] = []
      let orphanedCount = 0
      for (const path of paths.filter(isTaskExcludedPath)) {
        const removed = ingestTaskLinesForNote(path, []).removedIds.length
        if (removed > 0) purgedNotePaths.push(path)
        orphanedCount += removed
      }
      return { purgedNotePaths, orphanedCount }
    },

    upsertActionItem(row: ActionItemRow): void {
      sql(`${INSERT} ON CONFLICT (id) DO UPDATE SET ${REPLACED.join(', ')}`).run(
        ROW_COLUMNS.map((column) => row[column]),
      )
    },

    getActionItemsForNote: (notePath: string) =>
      list(`${LISTED} WHERE note_path = ? AND status <> 'orphaned' ORDER BY line_number`, notePath),

    getOpenActionItems: (limit = 100) => list(LIST_OPEN_TASKS, limit),

    getCompletedActionItems: (limit = 50) =>
      list(
        `${LISTED} WHERE status IN ('done', 'cancelled') ORDER BY completed_at DESC, updated_at DESC LIMIT ?`,
        limit,
      ),

    getArchivedActionItems: (limit = 500) =>
      list(`${LISTED} WHERE status = 'archived' ORDER BY updated_at DESC LIMIT ?`, limit),

    getOverdueTasks: () => list(LIST_OVERDUE_TASKS),

    getDashboardActionItems(): DashboardActionItems {
      const rows = sql(DASHBOARD).all() as DashboardActionItem[]
      const of = (name: DashboardActionItem['dashboard_group']) => rows.filter((row) => row.dashboard_group === name)
      const [needsAttention, inProgress, open] = [of('needs_attention'), of('in_progress'), of('open')]
      return {
        needsAttention,
        inProgress: inProgress.slice(0, DASHBOARD_LIST),
        open: open.slice(0, DASHBOARD_LIST),
        counts: {
          needsAttention: needsAttention.length,
          inProgress: inProgress.length,
          open: open.length,
          total: rows.length,
        },
      }
    },

    getActionItemsSummary: () =>
      sql(`SELECT COUNT(*) AS total,
        COUNT(*) FILTER (WHERE ${IS_OPEN_TASK}) AS open,
        COUNT(*) FILTER (WHERE status = 'done') AS done,
        COUNT(*) FILTER (WHERE checked = 0 AND due_date < date('now', 'localtime')) AS overdue,
        COUNT(*) FILTER (WHERE ${IS_OPEN_TASK} AND julianday('now') - julianday(created_at) > 5) AS stale
        FROM action_items WHERE status <> 'orphaned'`).get() as ActionItemsSummary,

    getActionItemsCount: () => sql('SELECT COUNT(*) FROM action_items').pluck().get() as number,

    getActionItemById,

    updateActionItemMeta(id: string, change: ActionItemMetaChange): void {
      sql(UPDATE_META).run({
        id,
        setsPriority: Number('priority' in change),
        priority: change.priority ?? null,
        setsDueDate: Number('due_date' in change),
        dueDate: change.due_date ?? null,
        setsText: Number('text' in change),
        text: change.text ?? '',
        cleanText: change.text ? cleanTaskText(change.text) : null,
        status: change.status || null,
      })
    },

    updateActionItemChecked(id: string, checked: boolean): void {
      sql(`UPDATE action_items SET checked = @checked, status = CASE WHEN @checked THEN 'done' ELSE 'open' END,
        completed_at = CASE WHEN @checked THEN COALESCE(completed_at, CURRENT_TIMESTAMP) ELSE completed_at END,
        updated_at = CURRENT_TIMESTAMP WHERE id = @id`).run({ id, checked: Number(checked) })
    },

    updateTaskInMarkdown,

    /** Marks a task as carried over elsewhere, in its note too while the line still holds it. */
    async migrateTask(
      id: string,
      vaultPath: string,
    ): Promise<{ success: boolean; taskText: string; status: string; error?: string }> {
      const row = getActionItemById(id)
      if (!row) return { success: false, taskText: '', status: '', error: 'Task not found' }
      if (row.line_number) {
        const path = isAbsolute(row.note_path) ? row.note_path : join(vaultPath, row.note_path)
        await updateTaskInMarkdown(path, row.line_number, 'migrated', row.text)
      }
      sql("UPDATE action_items SET status = 'migrated', checked = 1, updated_at = CURRENT_TIMESTAMP WHERE id = ?").run(
        id,
      )
      return { success: true, taskText: row.text, status: row.status }
    },

    archiveAllActionItems: () =>
      sql(`UPDATE action_items SET status = 'archived', updated_at = CURRENT_TIMESTAMP
        WHERE status = 'done' OR (status IN ('open', 'in_progress') AND checked = 1)`).run().changes,

    archiveActionItem: (id: string) =>
      sql("UPDATE action_items SET status = 'archived', updated_at = CURRENT_TIMESTAMP WHERE id = ?").run(id).changes >
      0,

    deleteActionItem: (id: string) => sql('DELETE FROM action_items WHERE id = ?').run(id).changes > 0,

    /** Rows of boards too: the file is gone. */
    deleteActionItemsForNote(notePath: string): void {
      sql('DELETE FROM action_items WHERE note_path = ?').run(notePath)
    },

    cleanupOrphanedItems: (days = 30) =>
      sql("DELETE FROM action_items WHERE status = 'orphaned' AND julianday('now') - julianday(updated_at) > ?").run(
        days,
      ).changes,
  }
}

export type ActionItemsRepository = ReturnType<typeof createActionItemsRepository>
