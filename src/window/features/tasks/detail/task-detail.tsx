import type { TaskInfo } from '#core/tasks/index.ts'

export interface TaskDetailProps {
  info: TaskInfo
  onClose(): void
  /** Shows the task in its note. */
  onGoToSource?(): void
}

export function TaskDetail({ info }: TaskDetailProps) {
  return <div>{info.title}</div>
}
