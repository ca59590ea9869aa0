import type { KanbanBoardData } from '#shared/notes/index.ts'
import { forwardSlashPath, isBelow, withoutClosingSlashes } from '#shared/paths/index.ts'
import { errorText, type IpcResult } from '#shared/result.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import type { TrackEvent } from '../telemetry/track-event.ts'
import type { NoteChange } from '../note-files/rewrite-note.ts'
import { asUserAct } from '../workspace/user-acts.ts'
import { TASK_GONE, type EditedTask, type TaskEdit } from './edit-tasks.ts'
import { applyTaskPatch } from './task-changes.ts'
import { noteTitleFromPath } from './task-groups.ts'
import type { TasksStore } from './tasks-store.ts'

/** A note in which some tasks, or all, could not be changed. */
export interface UnchangedNote {
  path: string
  tasks: readonly ActionItem[]
  error: unknown
}

interface ChangeNotesOptions {
  store: TasksStore
  vaultDir(): string | null
  /** Returns the task's row as the index has it. */
  findRow(id: string): Promise<ActionItem | null>
  /** Returns the tasks that were still there. */
  editTasks(path: string, edits: readonly TaskEdit[], changes: NoteChange[]): Promise<EditedTask[]>
  setCardStatuses(path: string, statuses: ReadonlyMap<string, string>): Promise<IpcResult<{ data: KanbanBoardData }>>
  trackEvent: TrackEvent
}

const ABSOLUTE = /^(?:\/|[A-Za-z]:[\\/])/

export function resolveNotePath(path: string, vaultDir: string | null): string {
  const vault = vaultDir && withoutClosingSlashes(vaultDir)
  if (!vault || ABSOLUTE.test(path) || isBelow(forwardSlashPath(path), forwardSlashPath(vault))) return path
  return `${vault}/${path}`
}

/** Cards stand among the tasks, but no line of a note holds them. */
export const isBoardCard = ({ source_type }: Pick<ActionItem, 'source_type'>): boolean => source_type === 'board'

const MOST_NAMED = 5

/** Returns a message that names the notes, so that the user can look there. */
export function unchangedNotesText(notes: readonly UnchangedNote[]): string {
  const names = notes.slice(0, MOST_NAMED).map(({ path }) => `"${noteTitleFromPath(path)}"`)
  const more = notes.length - names.length
  if (more) names.push(`${more} more ${more === 1 ? 'note' : 'notes'}`)
  const reasons = new Set(notes.map(({ error }) => errorText(error)))
  const list = names.length > 1 ? `${names.slice(0, -1).join(', ')} and ${names.at(-1)}` : names[0]
  return `Could not change every task in ${list}${reasons.size === 1 ? `: ${[...reasons][0]}` : ''}`
}

/** Notes are changed several at once, since each write waits for the disk. */
const NOTES_AT_ONCE = 8

/**
 * Changes tasks of many notes. Each note is written once. If one fails, the others are still changed. Until a note is
 * written, the lists show the expected result.
 */
export function createNoteChanges({
  store,
  vaultDir,
  findRow,
  editTasks,
  setCardStatuses,
  trackEvent,
}: ChangeNotesOptions) {
  async function editCards(path: string, edits: readonly TaskEdit[]): Promise<EditedTask[]> {
    const statuses = new Map<string, string>()
    for (const { task, change } of edits) {
      const { status, ...others } = change
      if (!status || status === 'cancelled' || Object.keys(others).length)
        throw new Error('This card can only be changed on its board')
      statuses.set(task.id, status)
    }
    const { success, data, error } = await setCardStatuses(path, statuses)
    if (!success) throw new Error(error)
    const ids = new Set(data.tasks.map(({ id }) => id))
    return edits.flatMap((edit) => (ids.has(edit.task.id) ? [{ ...edit, repeating: false }] : []))
  }

  /** The lists learn a little later than the index that a note or its folder was renamed. */
  async function editWhereItIs(path: string, edits: readonly TaskEdit[], changes: NoteChange[]): Promise<EditedTask[]> {
    const { task } = edits[0]!
    const edit = isBoardCard(task) ? editCards : editTasks
    try {
      return await edit(path, edits, changes)
    } catch (error) {
      const row = await findRow(task.id)
      const now = row && resolveNotePath(row.note_path, vaultDir())
      if (!now || now === path) throw error
      return edit(now, edits, changes)
    }
  }

  async function changeNote(path: string, wanted: readonly TaskEdit[], changes: NoteChange[]) {
    const endShowing = store
      .getState()
      .holdChanges(wanted.map(({ task, change }) => [task.id, (row) => row && applyTaskPatch(row, change)]))
    let edited: EditedTask[] = []
    let error: unknown = new Error(TASK_GONE)
    try {
      edited = await editWhereItIs(path, wanted, changes)
    } catch (failure) {
      error = failure
    }
    endShowing(edited.length === wanted.length)
    if (edited.length === wanted.length) return { edited }
    console.error(`[tasksController] ${wanted[0]!.change.delete ? 'delete' : 'mutate'} failed, rolling back:`, error)
    const done = new Set(edited.map(({ task }) => task))
    const unchanged = { path, tasks: wanted.flatMap(({ task }) => (done.has(task) ? [] : [task])), error }
    return { edited, unchanged }
  }

  return async function changeTasks(
    edits: readonly TaskEdit[],
    source: string,
  ): Promise<{ changed: EditedTask[]; unchanged: UnchangedNote[] }> {
    const notes = new Map<string, TaskEdit[]>()
    for (const edit of edits) {
      const path = resolveNotePath(edit.task.note_path, vaultDir())
      const others = notes.get(path)
      if (others) others.push(edit)
      else notes.set(path, [edit])
    }
    const results: { edited: EditedTask[]; unchanged?: UnchangedNote }[] = []
    const waiting = [...notes].entries()
    const work = async (changes: NoteChange[]) => {
      for (const [at, [path, wanted]] of waiting) results[at] = await changeNote(path, wanted, changes)
    }
    await asUserAct((changes) => Promise.all(Array.from({ length: NOTES_AT_ONCE }, () => work(changes))))
    const changed = results.flatMap(({ edited }) => edited)
    const unchanged = results.flatMap((result) => result.unchanged ?? [])
    for (const { task, change, repeating } of changed) {
      if (change.status === 'done' && task.status !== 'done') trackEvent('task_marked_done', { source, repeating })
    }
    return { changed, unchanged }
  }
}
