import { editNoteText, type NoteEdit, type NoteText, type NoteWriteAnswer } from '#shared/notes/index.ts'
import { createKeyedQueues } from '#shared/serial-queue.ts'
import { finishBeforeLeaving } from '../lib/finish-before-leaving.ts'
import { requireAppBridge } from '../runtime/bridge.ts'
import type { KnownFile } from './known-files.ts'
import { displayName } from './note-titles.ts'
import { undoableEdits, type Turn } from './undoable-edits.ts'

export interface NoteWriter {
  write(path: string, text: string, read: NoteText): Promise<NoteWriteAnswer>
  /** An attempt fails only if another window or the main process has written meanwhile. */
  mostAttempts: number
}

/** A change of a note that can be taken back and made again. What others have written since stays. */
export interface NoteChange {
  file: KnownFile
  before: string
  after: string
  turn(way: Turn): Promise<unknown>
}

export interface RewriteOptions {
  writer?: NoteWriter
  /**
   * Whether the user changes something in this note only, so that an open editor can take it back. A task that moves to
   * another note would stand in both.
   */
  isUndoable?: boolean
  /** Given if this takes back the last undoable change of the note, or makes it again. */
  turn?: Turn
  /** Gets the change, see `asUserAct`. */
  changes?: NoteChange[] | undefined
}

const versionWriter: NoteWriter = {
  write: (path, text, { version }) => requireAppBridge().writeNoteText(path, text, { expected: version }),
  // Only a note that changes all the time needs more attempts.
  mostAttempts: 50,
}

/** Rewrites of the same note in one window run one after the other, so that they never conflict. */
const inTurn = createKeyedQueues()

/**
 * The one function with which a window changes an existing note, open or not. Editors save their text first, then
 * `edit` gets the text on the disk, and the editors show the result while the user can go on typing. Returns the new
 * text, or null if `edit` changed nothing. Throws if something could not be saved.
 */
export const rewriteNote = (path: string, edit: NoteEdit, options?: RewriteOptions): Promise<string | null> =>
  finishBeforeLeaving(
    inTurn.run(path, () => rewriteNow(path, edit, options)),
    `changes to "${displayName(path)}"`,
  )

async function rewriteNow(
  path: string,
  edit: NoteEdit,
  { writer = versionWriter, isUndoable = false, turn }: RewriteOptions = {},
): Promise<string | null> {
  let current = await requireAppBridge().readNoteText(path, { settled: true })
  for (let attempt = 0; attempt < writer.mostAttempts; attempt++) {
    const { text, written } = editNoteText(current, edit)
    if (written === null) return text
    const answer = await writer.write(path, written, current!)
    if ('version' in answer) {
      if (isUndoable) undoableEdits.add(answer.version, turn ?? 'change')
      return text
    }
    current = answer.current
  }
  throw new Error('The note kept changing. Try again.')
}
