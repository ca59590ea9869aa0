import { Calendar, CalendarClock, Check, X } from 'lucide-react'
import type { ComponentProps } from 'react'
import { dueBucketOf, relativeDayLabel } from '#core/tasks/index.ts'
import { Icon } from '#core/ui/index.ts'
import type { TaskPriority } from '#shared/markdown/index.ts'
import { isFinishedStatus, priorityOption, type TaskStatusKey } from '../pickers/task-choices.ts'
import './task-chips.css'

type ChipProps = Pick<ComponentProps<'button'>, 'onClick' | 'onContextMenu'>

interface OfTask {
  /** Completes the accessible name. */
  task: string
}

export function PriorityChip({ priority, task, ...rest }: ChipProps & OfTask & { priority: TaskPriority | null }) {
  if (!priority) return null
  const { tone, chip } = priorityOption(priority)
  return (
    <button
      type="button"
      className={`priority-chip priority-chip-${tone} caption`}
      aria-label={`Priority ${priority}: ${task}`}
      {...rest}
    >
      <i className="dot" />
      {/* Not text: the name says it in full. */}
      <span data-text={chip} />
    </button>
  )
}

/** The round mark of a task's state. */
export function StatusPip({
  status,
  task,
  className = '',
  ...rest
}: ComponentProps<'button'> & Partial<OfTask> & { status: TaskStatusKey }) {
  const isFinished = isFinishedStatus(status)
  return (
    <button
      type="button"
      role="checkbox"
      className={`status-pip status-pip-${status} ${className}`}
      aria-checked={isFinished}
      aria-label={task ? `${isFinished ? 'Reopen' : 'Mark done'}: ${task}` : undefined}
      {...rest}
    >
      {isFinished && <Icon of={status === 'done' ? Check : X} />}
    </button>
  )
}

export function DueChip({
  date,
  task,
  scheduled = false,
  finished = false,
  ...rest
}: ChipProps & OfTask & { date: string | null; scheduled?: boolean; finished?: boolean }) {
  if (!date) return null
  const bucket = dueBucketOf(date)
  // Neither a planned day nor a finished task can be overdue.
  const isLate = bucket === 'overdue' && !scheduled && !finished
  const text = relativeDayLabel(date, !isLate)
  const word = scheduled ? 'Scheduled' : 'Due'
  return (
    <button
      type="button"
      className={`due-chip due-chip-${bucket === 'overdue' && !isLate ? 'none' : bucket}`}
      aria-label={`${word} ${text}: ${task}`}
      data-tip={word}
      {...rest}
    >
      <Icon of={scheduled ? CalendarClock : Calendar} />
      {text}
    </button>
  )
}
