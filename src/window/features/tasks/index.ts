export { TaskDetail } from './detail/task-detail.tsx'

export { useStillTasks, type StillTasks } from './list/use-still-tasks.ts'
export { buildQuickAddTaskLine } from './quick-add/parse-quick-add.ts'

export { TaskInput } from './quick-add/task-input.tsx'
export { useTimeText } from './row/row-parts.tsx'
export { StatusPip } from './row/task-chips.tsx'
export { draggedTaskOf, endTaskDrag, startTaskDrag } from './row/task-drag.ts'
export { TaskRow } from './row/task-row.tsx'
