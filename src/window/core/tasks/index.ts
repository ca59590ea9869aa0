export {
  compareTaskInfos,
  dueTaskInfos,
  isDueByDate,
  isOpenTaskType,
  plannedDateOf,
  taskPriorityRank,
  toTaskInfos,
  type ActionItem,
  type TaskInfo,
} from '#shared/tasks/index.ts'
export { identityOfTaskText, insertTaskUnderHeading } from './note-lines.ts'
export { describeRepeatText, parseRepeatText } from './repeat-text.ts'
export { applyTaskPatch, taskLinePatch, type TaskChange } from './task-changes.ts'
export { bucketTasksByDay, type DayTaskBucket, type TimedTask } from './task-buckets.ts'
export {
  daysFromToday,
  dueBucketOf,
  relativeDateLabel,
  relativeDayLabel,
  startOfToday,
  type DueBucket,
} from './task-dates.ts'
export { taskRepository, type TaskQuery } from './task-repository.ts'
export {
  groupTasksByNote,
  noteTitleFromPath,
  taskSections,
  type TaskNoteGroup,
  type TaskSection,
  type TaskView,
} from './task-groups.ts'
export { setTaskLineStatus, toggleTaskLine } from './task-status.ts'
export {
  completedTaskInfos,
  noteTaskInfos,
  taskLineKey,
  taskLineKeys,
  upcomingDateOf,
  upcomingTaskGroups,
  type TaskDay,
  type TaskViewContext,
} from './task-views.ts'
export {
  createTasksController,
  tasksController,
  type BulkTelemetry,
  type CreateTaskResult,
  type NewTaskPlace,
  type TasksController,
  type TaskTelemetry,
} from './tasks-controller.ts'
export { getTasksPort, type TasksPort } from './tasks-port.ts'
export { tasksStore, type TasksState } from './tasks-store.ts'
export { OPEN_TASKS, tasksFinishedAround } from './task-parts.ts'
export {
  openTaskSource,
  useDayTaskInfos,
  useOpenTaskInfos,
  useTaskCounts,
  useTaskGroups,
  useTaskInfos,
  type TaskGroups,
  type Tasks,
} from './use-tasks.ts'
