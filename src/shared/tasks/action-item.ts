import type { DbTaskPriority, DbTaskStatus } from '../markdown/note-tasks.ts'

/** The index row that mirrors one task line. Times are ISO texts, or SQLite's own form where SQL set them. */
export interface ActionItem {
  id: string
  note_path: string
  content_hash: string
  line_number: number | null
  /** The text behind the checkbox, with fields, ids and tags. */
  text: string
  clean_text: string | null
  task_id: string | null
  status: DbTaskStatus
  checked: number
  priority: DbTaskPriority | null
  due_date: string | null
  /** A JSON list. */
  tags: string | null
  created_at: string
  started_at: string | null
  completed_at: string | null
  updated_at: string
  original_note_path: string | null
  source: string | null
  source_type: string | null
  synced_at?: number | null
  file_mtime_at_write?: number | null
}

/** A task as the lists of tasks contain it. */
export interface ListedActionItem extends ActionItem {
  /** Whole days since the task was created. */
  days_open: number
}
