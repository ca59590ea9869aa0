import type { KeyboardEvent, MouseEvent } from 'react'
import { tasksController, type TaskInfo } from '#core/tasks/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { StatusPip, type StillTasks } from '#features/tasks/index.ts'
import { isDoneTask } from '../planner-view.ts'
import styles from './item-row.module.css'

/** All other keys are for the window. */
function press(event: KeyboardEvent) {
  if (event.key === 'Enter' || event.key === ' ') event.stopPropagation()
  // Space ticks. Enter after a click must not take the tick back.
  if (event.key === 'Enter') event.preventDefault()
}

export interface PlannerTaskCheckboxProps {
  info: TaskInfo
  /** For lists that keep their rows still. */
  onTick?: StillTasks<unknown>['tick']
}

/** Ticks a task off on the grid, without a drag or a card of the item that it stands in. */
export function PlannerTaskCheckbox({ info, onTick }: PlannerTaskCheckboxProps) {
  const done = isDoneTask(info)
  async function toggle(event: MouseEvent) {
    event.stopPropagation()
    if (onTick && !onTick(info, event)) return
    if (await tasksController.toggle(info.task, !done, 'planner')) return
    uiController.showToast('Could not change the task in its note', 'error')
  }
  return (
    <StatusPip
      className={styles.pip}
      status={done ? 'done' : 'open'}
      task={info.title}
      onPointerDown={(event) => event.stopPropagation()}
      onKeyDown={press}
      onClick={(event) => void toggle(event)}
    />
  )
}
