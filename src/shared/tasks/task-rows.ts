import { mapTaskStatusToDbStatus, type ParsedNoteTask } from '../markdown/note-tasks.ts'
import { hashTaskContent } from '../markdown/task-line.ts'
import type { ActionItem } from './action-item.ts'

/** A task as a note has it now, with the hash of its text. */
export interface HashedTask extends ParsedNoteTask {
  contentHash: string
}

/** The rows that have changed after a note's tasks, by their ids. */
export interface TaskReconcileResult {
  insertedIds: string[]
  updatedIds: string[]
  removedIds: string[]
  /** The same list as `removedIds`. */
  orphanedIds: string[]
}

export const hashTask = (task: ParsedNoteTask): HashedTask => ({ ...task, contentHash: hashTaskContent(task.identity) })

/** The columns of a row that follow from the task's line. */
export const TASK_LINE_COLUMNS = [
  'content_hash',
  'line_number',
  'text',
  'clean_text',
  'task_id',
  'status',
  'checked',
  'priority',
  'due_date',
  'tags',
] as const satisfies (keyof ActionItem)[]

export type TaskLineValues = Pick<ActionItem, (typeof TASK_LINE_COLUMNS)[number]>

export const taskLineValues = (task: HashedTask): TaskLineValues => ({
  content_hash: task.contentHash,
  line_number: task.lineNumber,
  text: task.text,
  clean_text: task.cleanText,
  task_id: task.taskId,
  status: mapTaskStatusToDbStatus(task.status),
  checked: Number(task.checked),
  priority: task.priority,
  due_date: task.dueDate,
  tags: JSON.stringify(task.tags),
})
