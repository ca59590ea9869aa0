import { parseTaskLine, rewriteTaskLine, TASK_STATUS_SYMBOLS } from '#shared/markdown/index.ts'
import { joinTexts, type NoteEdit } from '#shared/notes/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import { dailyNoteDateOf } from '../daily-notes/daily-note-days.ts'
import type { NoteChange } from '../note-files/rewrite-note.ts'
import { replaceTaskLines, type FindRows, type LineEdit } from './note-lines.ts'
import { taskLinePatch, type TaskChange } from './task-changes.ts'
import { setTaskLineStatus } from './task-status.ts'

export interface TaskEdit {
  task: ActionItem
  change: TaskChange
}

export interface EditedTask extends TaskEdit {
  /** The next occurrence of the task was written, too. */
  repeating: boolean
}

interface EditTasksOptions {
  rowFinder(path: string): Promise<FindRows>
  /** Returns null if the edit didn't change the note. */
  rewriteTasks(path: string, edit: NoteEdit, changes: NoteChange[]): Promise<unknown>
}

export const TASK_GONE = 'The task is no longer in its note'

function editLine(line: string, change: TaskChange, today: string, noteDay: string | null): string[] | null {
  if (change.delete) return []
  const changed = rewriteTaskLine(line, taskLinePatch(change)) ?? line
  return change.status ? setTaskLineStatus(changed, TASK_STATUS_SYMBOLS[change.status], today, noteDay) : [changed]
}

/** Keeps the words that others have written in the line meanwhile. Returns null if they are in place of the task's own. */
function withNewWords(line: string, task: ActionItem, change: TaskChange): TaskChange | null {
  if (change.text === undefined) return change
  const [read, written] = [`- [ ] ${task.text}`, line].map((one) => parseTaskLine(one)?.description ?? '')
  const text = joinTexts(read!, change.text, written!)
  return text === null ? null : { ...change, text }
}

/** Changes tasks of one note in a single write. */
export function createEditTasks({ rowFinder, rewriteTasks }: EditTasksOptions) {
  /** Returns the tasks that were changed. Throws if nothing could be written. */
  return async function editTasks(
    path: string,
    edits: readonly TaskEdit[],
    changes: NoteChange[],
  ): Promise<EditedTask[]> {
    const [today, noteDay] = [todayDateString(), dailyNoteDateOf(path)]
    let edited: EditedTask[] = []
    const lineEditOf = ({ task, change }: TaskEdit): LineEdit => {
      return (line, hasNewWords) => {
        // These words have just been written, so they must not be replaced or deleted.
        const merged = hasNewWords ? !change.delete && withNewWords(line, task, change) : change
        if (!merged) return null
        const lines = editLine(line, merged, today, noteDay)
        if (lines) edited.push({ task, change, repeating: lines.length > 1 })
        return lines
      }
    }
    const findRows = await rowFinder(path)
    const editLines = (text: string) => {
      edited = []
      return replaceTaskLines(text, new Map(edits.map((edit) => [edit.task, lineEditOf(edit)])), findRows, noteDay)
    }
    const written = await rewriteTasks(path, editLines, changes)
    if (written === null) throw new Error(TASK_GONE)
    return edited
  }
}
