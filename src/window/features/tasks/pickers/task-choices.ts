import type { TaskInfo } from '#core/tasks/index.ts'
import { PRIORITY_EMOJI, type TaskPriority } from '#shared/markdown/index.ts'

/** A colour with a meaning; the style sheet of the chips knows them. */
export type PriorityTone = 'urgent' | 'high' | 'medium' | 'low' | 'none'

export const PRIORITY_TINTS: Record<PriorityTone, string> = {
  urgent: 'var(--danger)',
  high: 'var(--warning)',
  medium: 'var(--text-2)',
  low: 'var(--info)',
  none: 'var(--line-2)',
}

export interface PriorityOption {
  value: TaskPriority | null
  label: string
  /** The sign in the task's line. */
  hint: string
  tone: PriorityTone
  /** The text of the chip; without a priority there is none. */
  chip: string
}

export const PRIORITY_OPTIONS: readonly PriorityOption[] = [
  { value: 'highest', label: 'Highest', hint: PRIORITY_EMOJI.highest, tone: 'urgent', chip: 'HIGHEST' },
  { value: 'high', label: 'High', hint: PRIORITY_EMOJI.high, tone: 'high', chip: 'HIGH' },
  { value: 'medium', label: 'Medium', hint: PRIORITY_EMOJI.medium, tone: 'medium', chip: 'MED' },
  { value: 'low', label: 'Low', hint: PRIORITY_EMOJI.low, tone: 'low', chip: 'LOW' },
  { value: 'lowest', label: 'Lowest', hint: PRIORITY_EMOJI.lowest, tone: 'low', chip: 'LOWEST' },
  { value: null, label: 'None', hint: '', tone: 'none', chip: '' },
]

export const priorityOption = (priority: TaskPriority | null): PriorityOption =>
  PRIORITY_OPTIONS.find(({ value }) => value === priority)!

/** The states that a user can give a task. */
export type TaskStatusKey = 'open' | 'in_progress' | 'done' | 'cancelled'

export const STATUS_OPTIONS: readonly { value: TaskStatusKey; label: string }[] = [
  { value: 'open', label: 'Todo' },
  { value: 'in_progress', label: 'In progress' },
  { value: 'done', label: 'Done' },
  { value: 'cancelled', label: 'Cancelled' },
]

export const TASK_DETAIL_STATUS_LABELS: readonly { value: TaskStatusKey; label: string }[] = STATUS_OPTIONS.map(
  ({ value, label }) => ({ value, label: value === 'open' ? 'To do' : label }),
)

export const STATUS_TINTS: Record<TaskStatusKey, string> = {
  open: 'var(--text-3)',
  in_progress: 'var(--warning)',
  done: 'var(--success)',
  cancelled: 'var(--text-3)',
}

export function taskStatusKey({ type }: Pick<TaskInfo, 'type'>): TaskStatusKey {
  if (type === 'DONE') return 'done'
  if (type === 'CANCELLED') return 'cancelled'
  return type === 'IN_PROGRESS' ? 'in_progress' : 'open'
}

export const isFinishedStatus = (status: TaskStatusKey): boolean => status === 'done' || status === 'cancelled'
