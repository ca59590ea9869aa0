import type { MouseEvent } from 'react'
import type { TaskInfo } from '#core/tasks/index.ts'

export interface TaskRowProps {
  info: TaskInfo
  onTitleClick?(event: MouseEvent): void
  /** Opens the task's details, from anywhere in the row. */
  onActivate?(event: MouseEvent): void
  /** Its details are open. */
  focused?: boolean
  selected?: boolean
  /** It has been ticked and is about to leave the list. */
  completing?: boolean
  /** Takes the place of the row's own change of the status. */
  onToggle?(info: TaskInfo): void
  /** Shows a box that selects the task. */
  onSelect?(event: MouseEvent): void
  /** Some task of the list is selected. */
  selectionActive?: boolean
  /** Tags, time, and buttons for priority and date. */
  showMetadata?: boolean
  showNote?: boolean
}

export function TaskRow({ info }: TaskRowProps) {
  return <div>{info.title}</div>
}
