export type { ActionItem, ListedActionItem } from './action-item.ts'
export {
  compareTaskInfos,
  dueTaskInfos,
  isDueByDate,
  isOpenTaskType,
  taskPriorityRank,
  toTaskInfo,
  toTaskInfos,
  type TaskInfo,
  type TaskInfoContext,
} from './task-information.ts'
