import { NoteModel } from '#shared/database/index.ts'
import { parseTasksOfNote, taskExclusionOf } from '#shared/markdown/index.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { TaskMutation } from '../runtime/adapters.ts'
import { reconcileNoteTasks } from './reconcile-note-tasks.ts'
import { taskRepository } from './task-repository.ts'
import type { TasksPort } from './tasks-port.ts'
import type { TasksStore } from './tasks-store.ts'

export interface NoteRewriteOptions {
  db: RuntimeDatabase
  store: TasksStore
  taskMutation: TaskMutation
  getPort(): TasksPort
  getSettings(): Record<string, unknown>
  /** Puts on the disk what an open editor of the note still holds. */
  flushEditor(path: string): Promise<void>
  readNote(path: string): Promise<string | null>
  /** Everybody who shows the note learns its new text. */
  noteWritten(path: string, content: string): void
}

/** Makes the new text from the current one, null for a missing note; null as its answer leaves the note alone. */
export type NoteStep = (current: string | null) => string | null

const ATTEMPTS = 3

export function createNoteRewriter(options: NoteRewriteOptions) {
  const { db, store, getPort } = options

  /** Rows, lists and other windows follow the note. */
  async function refreshNoteTasks(notePath: string, content: string): Promise<void> {
    const tasks = parseTasksOfNote(content, notePath, taskExclusionOf(options.getSettings()))
    const { insertedIds, updatedIds } = await reconcileNoteTasks(db, notePath, tasks)
    const rows = await taskRepository.forNote(db, notePath)

    const changes = new Map<string, ActionItem | null>(rows.map((row) => [row.id, row]))
    for (const { id, note_path } of store.getState().tasks.values()) {
      if (note_path !== notePath || changes.has(id)) continue
      changes.set(id, null)
      getPort().broadcastRemoved(id)
    }
    const changed = new Set([...insertedIds, ...updatedIds])
    for (const row of rows) if (changed.has(row.id)) getPort().broadcastChanged(row)
    store.getState().changeTasks(changes)
  }

  /** Never overwrites a newer text: when the note has changed meanwhile, the step runs again on what it holds now. */
  async function rewriteNoteGuarded(path: string, step: NoteStep): Promise<string | null> {
    await options.flushEditor(path)
    let current = await options.readNote(path)
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const content = step(current)
      if (content === null) return null
      const answer = await options.taskMutation({ kind: 'replace', path, expected: current, content })
      if (answer.written) {
        // Rows of tasks need that of their note.
        const now = Date.now()
        if (current === null)
          await NoteModel.upsert(db, { path, title: noteBaseName(path), created: now, modified: now })
        options.noteWritten(path, content)
        await refreshNoteTasks(path, content)
        return content
      }
      current = answer.current
    }
    throw new Error('The note kept changing. Try again.')
  }

  return { refreshNoteTasks, rewriteNoteGuarded }
}
