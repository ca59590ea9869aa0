import type { ActionItem } from '#shared/tasks/index.ts'
import { changedTaskIds, type TaskMap } from './task-map.ts'
import { tasksStore } from './tasks-store.ts'

/** The last answer. An open menu or panel asks again whenever it is drawn. */
let last: { tasks: TaskMap; note: string; words: string | null; lines: Map<string, number> } | undefined

/**
 * Returns the lines of all tasks in the note with the same words, or "" if there is no other one. When another program
 * adds or moves one of them, nobody can tell which of them the user has opened.
 */
export function placesOfAlike({ note_path: note, clean_text: words }: ActionItem): string {
  const { tasks } = tasksStore.getState()
  const known = last?.note === note && last.words === words ? last : null
  const lines = known?.lines ?? new Map<string, number>()
  if (known?.tasks !== tasks) {
    const changed = known && changedTaskIds(known.tasks, tasks)
    if (!changed) lines.clear()
    for (const id of changed ?? tasks.keys()) {
      const task = tasks.get(id)
      if (task?.note_path === note && task.clean_text === words) lines.set(id, task.line_number ?? 0)
      else lines.delete(id)
    }
    last = { tasks, note, words, lines }
  }
  return lines.size > 1 ? [...lines.values()].toSorted((one, other) => one - other).join() : ''
}
