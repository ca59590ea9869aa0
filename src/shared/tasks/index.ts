export type { ActionItem, ListedActionItem } from './action-item.ts'
export { matchTasksToRows } from './match-tasks.ts'
export { planTaskReminders, type PlannedReminder } from './plan-task-reminders.ts'
export type { TaskMutation, TaskMutationAnswer } from './task-mutation.ts'
export { OPEN_TASKS, tasksFinishedAround, tasksOfDays, tasksOfNote, type TaskPart } from './task-parts.ts'
export { hashTask, TASK_LINE_COLUMNS, taskLineValues, type TaskReconcileResult } from './task-rows.ts'
export {
  compareTaskInfos,
  dueTaskInfos,
  isDueByDate,
  isOpenTaskType,
  plannedDateOf,
  toTaskInfo,
  markBlocked,
  toTaskInfos,
  type TaskInfo,
  type TaskInfoContext,
} from './task-information.ts'
