import {
  DB_PRIORITIES,
  extractTaskTags,
  parseTaskLine,
  rewriteTaskLine,
  TASK_STATUS_SYMBOLS,
  taskTextOf,
  toCleanText,
  type DbTaskStatus,
  type TaskLineChanges,
  type TaskPriority,
} from '#shared/markdown/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import { setTaskLineStatus } from './task-status.ts'

/** A change of a task's fields. Fields that are left out stay as they are; an empty value clears the field. */
export interface TaskChange {
  /** The description with its tags and time. */
  text?: string
  priority?: TaskPriority | 'urgent' | null
  due_date?: string | null
  scheduled?: string | null
  start?: string | null
  recurrence?: string | null
  onCompletion?: 'keep' | 'delete' | null
  dependsOn?: string[]
  /** The id by which other tasks say that they wait for this one. */
  taskId?: string | null
  status?: Extract<DbTaskStatus, 'open' | 'in_progress' | 'done' | 'cancelled'>
  /** Deletes the task's line. */
  delete?: true
}

export function taskLinePatch(change: TaskChange): TaskLineChanges {
  const changes: TaskLineChanges = {}
  if (change.text !== undefined) changes.description = change.text
  if (change.priority !== undefined)
    changes.priority = change.priority === 'urgent' ? 'highest' : change.priority || null
  if (change.due_date !== undefined) changes.due = change.due_date?.slice(0, 10) || null
  if (change.scheduled !== undefined) changes.scheduled = change.scheduled || null
  if (change.start !== undefined) changes.start = change.start || null
  if (change.recurrence !== undefined) changes.recurrence = change.recurrence?.trim() || null
  if (change.onCompletion !== undefined) changes.onCompletion = change.onCompletion || null
  if (change.dependsOn !== undefined) changes.dependsOn = change.dependsOn
  if (change.taskId !== undefined) changes.id = change.taskId || null
  return changes
}

/** Returns the row as it will be after the change, or null if that deletes it. */
export function applyTaskPatch(task: ActionItem, change: TaskChange): ActionItem | null {
  if (change.delete) return null
  const now = new Date().toISOString()
  const row = { ...task, updated_at: now }
  const written = `- [${TASK_STATUS_SYMBOLS[task.status]}] ${task.text}`
  let line = rewriteTaskLine(written, taskLinePatch(change)) ?? written
  const { status } = change
  if (status) {
    line = setTaskLineStatus(line, TASK_STATUS_SYMBOLS[status])?.at(-1) ?? line
    const isFinished = status === 'done' || status === 'cancelled'
    row.status = status
    row.checked = Number(isFinished)
    row.completed_at = isFinished ? (task.completed_at ?? now) : null
    if (status === 'in_progress') row.started_at ??= now
  }
  const parsed = parseTaskLine(line)
  // The words of a board's card stay as they are.
  if (!parsed || task.source_type === 'board') return row
  const { description, fields } = parsed
  return {
    ...row,
    text: taskTextOf(line),
    clean_text: toCleanText(description),
    priority: fields.priority && DB_PRIORITIES[fields.priority],
    due_date: fields.due,
    tags: JSON.stringify(extractTaskTags(description)),
  }
}
