export { TaskDetail, type TaskDetailProps } from './detail/task-detail.tsx'
export { changeTask } from './pickers/change-task.ts'
export {
  PRIORITY_OPTIONS,
  PRIORITY_TINTS,
  STATUS_OPTIONS,
  taskStatusKey,
  type TaskStatusKey,
} from './pickers/task-choices.ts'
export { TaskContextMenu, type TaskContextMenuProps } from './pickers/task-context-menu.tsx'
export { TaskDatePicker, type TaskDatePickerProps } from './pickers/task-date-picker.tsx'
export { TaskPriorityMenu, TaskStatusMenu } from './pickers/task-menus.tsx'
export { buildQuickAddTaskLine, parseQuickAdd, type QuickAddFields } from './quick-add/parse-quick-add.ts'
export { guessMeridiem, parseTimeRange, toMinutesOfDay } from './quick-add/parse-time-range.ts'
export { TaskInput, type TaskInputProps } from './quick-add/task-input.tsx'
export { DueChip, PriorityChip, StatusPip } from './row/task-chips.tsx'
export { draggedTaskOf, endTaskDrag, startTaskDrag } from './row/task-drag.ts'
export { TaskRow, type TaskRowProps } from './row/task-row.tsx'
