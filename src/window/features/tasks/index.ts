export { TaskDetail } from './detail/task-detail.tsx'

export { buildQuickAddTaskLine } from './quick-add/parse-quick-add.ts'

export { TaskInput } from './quick-add/task-input.tsx'
export { StatusPip } from './row/task-chips.tsx'
export { draggedTaskOf, endTaskDrag, startTaskDrag } from './row/task-drag.ts'
export { TaskRow } from './row/task-row.tsx'
