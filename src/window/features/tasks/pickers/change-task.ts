import { tasksController, type TaskChange, type TaskInfo } from '#core/tasks/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { errorText } from '#shared/result.ts'

export const showTaskError = (error: unknown): void =>
  uiController.showToast(`Could not change the task: ${errorText(error)}`, 'error')

/** Changes a task, and shows a message if that fails. Returns true if the note was written. */
export async function changeTask(
  { task }: Pick<TaskInfo, 'task'>,
  change: TaskChange,
  source: string,
): Promise<boolean> {
  try {
    await tasksController.mutate(task, change, undefined, source)
    return true
  } catch (error) {
    showTaskError(error)
    return false
  }
}
