import { editNoteText, type NoteEdit, type NoteText } from '#shared/notes/index.ts'
import { createKeyedQueues } from '#shared/serial-queue.ts'
import { finishBeforeLeaving } from '../lib/finish-before-leaving.ts'
import { requireAppBridge } from '../runtime/bridge.ts'
import { displayName } from './note-titles.ts'

export interface NoteWriter {
  /**
   * Writes the text if the note is unchanged since it was read. Otherwise returns its current state, or null if it is
   * gone.
   */
  write(path: string, text: string, read: NoteText): Promise<'written' | NoteText | null>
  /** An attempt fails only if another window or the main process has written meanwhile. */
  mostAttempts: number
}

const versionWriter: NoteWriter = {
  async write(path, text, { version }) {
    const answer = await requireAppBridge().writeNoteText(path, text, { expected: version })
    return 'version' in answer ? 'written' : answer.current
  },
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
export const rewriteNote = (path: string, edit: NoteEdit, writer = versionWriter): Promise<string | null> =>
  finishBeforeLeaving(
    inTurn.run(path, () => rewriteNow(path, edit, writer)),
    `changes to "${displayName(path)}"`,
  )

async function rewriteNow(path: string, edit: NoteEdit, writer: NoteWriter): Promise<string | null> {
  let current = await requireAppBridge().readNoteText(path, { settled: true })
  for (let attempt = 0; attempt < writer.mostAttempts; attempt++) {
    const { text, written } = editNoteText(current, edit)
    if (written === null) return text
    const answer = await writer.write(path, written, current!)
    if (answer === 'written') return text
    current = answer
  }
  throw new Error('The note kept changing. Try again.')
}
