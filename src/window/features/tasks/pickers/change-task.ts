import { tasksController, type TaskChange, type TaskInfo } from '#core/tasks/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { errorText } from '#shared/result.ts'

export const showTaskError = (error: unknown): void =>
  uiController.showToast(`Could not change the task: ${errorText(error)}`, 'error')

/** For changes that the user makes: a failure is shown, and the task is as it was. True when the note is written. */
export async function changeTask(
  { task }: Pick<TaskInfo, 'task'>,
  change: TaskChange,
  source: string,
): Promise<boolean> {
  try {
    await tasksController.mutate(task.id, change, undefined, source)
    return true
  } catch (error) {
    showTaskError(error)
    return false
  }
}
