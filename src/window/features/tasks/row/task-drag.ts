import type { DragEvent } from 'react'
import type { TaskInfo } from '#core/tasks/index.ts'
import { TASK_DRAG_TYPE } from '#core/workspace/index.ts'

/** Data of a drag can't be read before the drop, but a calendar shows where the task would go. */
let dragged: TaskInfo | null = null

type Drag = Pick<DragEvent, 'dataTransfer'>

export function startTaskDrag({ dataTransfer }: Drag, info: TaskInfo): void {
  dragged = info
  dataTransfer.setData(TASK_DRAG_TYPE, info.task.id)
  dataTransfer.effectAllowed = 'move'
}

/** Also called after a drop. */
export function endTaskDrag(): void {
  dragged = null
}

/** Null when something else is dragged. */
export const draggedTaskOf = ({ dataTransfer }: Drag): TaskInfo | null =>
  dataTransfer.types.includes(TASK_DRAG_TYPE) ? dragged : null
