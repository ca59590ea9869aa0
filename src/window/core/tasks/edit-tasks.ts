import { rewriteTaskLine, TASK_STATUS_SYMBOLS } from '#shared/markdown/index.ts'
import type { NoteEdit } from '#shared/notes/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import { dailyNoteDateOf } from '../daily-notes/daily-note-days.ts'
import { replaceTaskLines, type LineEdit } from './note-lines.ts'
import { applyTaskPatch, taskLinePatch, type TaskChange } from './task-changes.ts'
import { setTaskLineStatus } from './task-status.ts'
import type { TasksStore } from './tasks-store.ts'

export interface TaskEdit {
  task: ActionItem
  change: TaskChange
}

export interface EditedTask extends TaskEdit {
  /** The next occurrence of the task was written, too. */
  repeating: boolean
}

interface EditTasksOptions {
  store: TasksStore
  vaultDir(): string | null
  rowsOfNote(path: string): Promise<ActionItem[]>
  /** Returns null if the edit didn't change the note. */
  rewriteTasks(path: string, edit: NoteEdit): Promise<unknown>
}

export const TASK_GONE = 'The task is no longer in its note'

function editLine(line: string, change: TaskChange, today: string, noteDay: string | null): string[] | null {
  if (change.delete) return []
  const changed = rewriteTaskLine(line, taskLinePatch(change)) ?? line
  return change.status ? setTaskLineStatus(changed, TASK_STATUS_SYMBOLS[change.status], today, noteDay) : [changed]
}

/** Changes tasks of one note in a single write. Until that is done, the lists show the expected result. */
export function createEditTasks({ store, vaultDir, rowsOfNote, rewriteTasks }: EditTasksOptions) {
  /** Returns the tasks that were changed. If nothing could be written, the lists show the old tasks again, and it throws. */
  return async function editTasks(path: string, edits: readonly TaskEdit[]): Promise<EditedTask[]> {
    const vault = vaultDir()
    const [today, noteDay] = [todayDateString(), dailyNoteDateOf(path)]
    const { changeTasks } = store.getState()
    changeTasks(edits.map(({ task, change }) => [task.id, change.delete ? null : applyTaskPatch(task, change)]))
    let edited: EditedTask[] = []
    const lineEditOf = ({ task, change }: TaskEdit): LineEdit => {
      return (line, hasNewWords) => {
        // The user has just typed these words, so they must not be replaced or deleted.
        if (hasNewWords && (change.delete || change.text !== undefined)) return null
        const lines = editLine(line, change, today, noteDay)
        if (lines) edited.push({ task, change, repeating: lines.length > 1 })
        return lines
      }
    }
    const write = (rows?: readonly ActionItem[]) =>
      rewriteTasks(path, (text) => {
        edited = []
        return replaceTaskLines(text, new Map(edits.map((edit) => [edit.task, lineEditOf(edit)])), rows, noteDay)
      })
    try {
      // Right after typing, the lists may not know the new words yet.
      const written = (await write()) ?? (await write(await rowsOfNote(path)))
      if (written === null) throw new Error(TASK_GONE)
      return edited
    } catch (error) {
      if (vaultDir() === vault) changeTasks(edits.map(({ task }) => [task.id, task]))
      throw error
    }
  }
}
