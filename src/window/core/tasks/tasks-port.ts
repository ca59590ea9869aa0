import type { ActionItem } from '#shared/tasks/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'

type Remove = () => void

/** How windows tell each other about tasks. */
export interface TasksPort {
  /** What has changed in a note, all at once. */
  broadcastChanges(tasks: readonly ActionItem[], removedIds: readonly string[]): void
  onTaskChanged(listener: (task: ActionItem) => void): Remove
  onTaskRemoved(listener: (id: string) => void): Remove
  onTaskChanges(listener: (tasks: readonly ActionItem[], removedIds: readonly string[]) => void): Remove
  onActionItemsChanged(listener: (change: { notePath: string }) => void): Remove
  onTaskQuickCaptureShown(listener: () => void): Remove
  onNotificationNavigateToTask(listener: (taskId: string) => void): Remove
  hideTaskQuickCapture(): Promise<boolean>
  openNoteInMainWindow(path: string): Promise<boolean>
}

const nothing = () => {}

function inBackground(work: Promise<unknown> | undefined): void {
  work?.catch((error) => console.warn('[tasksController] other windows were not told:', error))
}

const bridgePort: TasksPort = {
  broadcastChanges: (tasks, removedIds) =>
    inBackground(findAppBridge()?.broadcastTaskChanges?.({ tasks: [...tasks], removedIds: [...removedIds] })),
  onTaskChanged: (listener) => findAppBridge()?.onTaskChanged?.(({ task }) => listener(task as ActionItem)) ?? nothing,
  onTaskRemoved: (listener) => findAppBridge()?.onTaskRemoved?.(({ id }) => listener(id)) ?? nothing,
  onTaskChanges: (listener) =>
    findAppBridge()?.onTaskChanges?.(({ tasks, removedIds }) => listener(tasks as ActionItem[], removedIds)) ?? nothing,
  onActionItemsChanged: (listener) => findAppBridge()?.onActionItemsChanged?.(listener) ?? nothing,
  onTaskQuickCaptureShown: (listener) => findAppBridge()?.onTaskQuickCaptureShown?.(listener) ?? nothing,
  onNotificationNavigateToTask: (listener) =>
    findAppBridge()?.onNotificationNavigateToTask?.(({ taskId }) => listener(taskId)) ?? nothing,
  hideTaskQuickCapture: async () => (await findAppBridge()?.taskQuickCaptureHide?.()) ?? false,
  openNoteInMainWindow: async (path) => (await findAppBridge()?.openNoteInMainWindow?.(path)) ?? false,
}

export const getTasksPort = (): TasksPort => getPlatformPort<TasksPort>('tasks') ?? bridgePort
