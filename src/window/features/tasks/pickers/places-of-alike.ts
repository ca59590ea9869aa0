import { tasksStore, type TaskInfo } from '#core/tasks/index.ts'

/**
 * Returns the lines of all tasks in the note with the same words, or "" if there is no other one. When another program
 * adds or moves one of them, nobody can tell which of them the user has opened.
 */
export function placesOfAlike({ note_path, clean_text }: TaskInfo['task']): string {
  const lines: number[] = []
  for (const task of tasksStore.getState().tasks.values())
    if (task.note_path === note_path && task.clean_text === clean_text) lines.push(task.line_number ?? 0)
  return lines.length > 1 ? lines.toSorted((one, other) => one - other).join() : ''
}
