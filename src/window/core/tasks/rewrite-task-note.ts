import { NOTE_MISSING, type NoteEdit } from '#shared/notes/index.ts'
import { errorCode } from '#shared/result.ts'
import type { NoteWriter, RewriteOptions } from '../note-files/rewrite-note.ts'
import { notesController } from '../notes/notes-controller.ts'
import { getRuntimeAdapters } from '../runtime/adapters.ts'

const taskWriter: NoteWriter = {
  async write(path, content, read) {
    const { taskMutation } = getRuntimeAdapters()
    const answer = await taskMutation({ kind: 'replace', path, content, expected: read.text })
    if (answer.written) return answer
    return { current: answer.current === null ? null : { ...read, text: answer.current } }
  },
  mostAttempts: 3,
}

/** Changes a note's tasks as `rewriteNote` changes its text. */
export async function rewriteTaskNote(
  path: string,
  edit: NoteEdit,
  options?: Omit<RewriteOptions, 'writer'>,
): Promise<string | null> {
  try {
    return await notesController.rewrite(path, edit, { ...options, writer: taskWriter })
  } catch (error) {
    if (errorCode(error) !== NOTE_MISSING) throw error
    throw new Error("The task's note is missing", { cause: error })
  }
}
