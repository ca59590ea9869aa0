import type { ActionItem } from '#shared/tasks/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'

type Remove = () => void

/** How windows tell each other about tasks. */
export interface TasksPort {
  broadcastChanged(...tasks: ActionItem[]): void
  broadcastRemoved(...ids: string[]): void
  onTaskChanged(listener: (task: ActionItem) => void): Remove
  onTaskRemoved(listener: (id: string) => void): Remove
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
  broadcastChanged: (...tasks) => inBackground(findAppBridge()?.broadcastTaskChanged?.(...tasks)),
  broadcastRemoved: (...ids) => inBackground(findAppBridge()?.broadcastTaskRemoved?.(...ids)),
  onTaskChanged: (listener) => findAppBridge()?.onTaskChanged?.(({ task }) => listener(task as ActionItem)) ?? nothing,
  onTaskRemoved: (listener) => findAppBridge()?.onTaskRemoved?.(({ id }) => listener(id)) ?? nothing,
  onActionItemsChanged: (listener) => findAppBridge()?.onActionItemsChanged?.(listener) ?? nothing,
  onTaskQuickCaptureShown: (listener) => findAppBridge()?.onTaskQuickCaptureShown?.(listener) ?? nothing,
  onNotificationNavigateToTask: (listener) =>
    findAppBridge()?.onNotificationNavigateToTask?.(({ taskId }) => listener(taskId)) ?? nothing,
  hideTaskQuickCapture: async () => (await findAppBridge()?.taskQuickCaptureHide?.()) ?? false,
  openNoteInMainWindow: async (path) => (await findAppBridge()?.openNoteInMainWindow?.(path)) ?? false,
}

export const getTasksPort = (): TasksPort => getPlatformPort<TasksPort>('tasks') ?? bridgePort
