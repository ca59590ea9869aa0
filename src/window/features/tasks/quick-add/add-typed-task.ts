import { noteTitleFromPath, tasksController } from '#core/tasks/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { buildQuickAddTaskLine } from './parse-quick-add.ts'
import type { TypedTask } from './use-task-draft.ts'

/** Adds a task to the note, or to that of today. One for someday would be for today there, so another note takes it. */
export async function addTypedTask(task: TypedTask, source: string, notePath?: string) {
  const telemetry = { event: 'task_quick_add', source }
  const place = { notePath, date: task.isSomeday ? null : undefined }
  const result = await tasksController.create(buildQuickAddTaskLine(task), telemetry, place)
  // No list of this day shows it.
  if (task.isSomeday && result.success && result.task)
    uiController.showToast(`Added to ${noteTitleFromPath(result.task.note_path)}`, 'success')
  return result
}
