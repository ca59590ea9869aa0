import { editNoteText, type NoteEdit, type NoteText } from '#shared/notes/index.ts'
import { createKeyedQueues } from '#shared/serial-queue.ts'
import { finishBeforeLeaving } from '../lib/finish-before-leaving.ts'
import { requireAppBridge } from '../runtime/bridge.ts'

export interface NoteWriter {
  /** Writes if the note is still as it was read; otherwise returns how it is now, null when it is gone. */
  write(path: string, text: string, read: NoteText): Promise<'written' | NoteText | null>
  /** Each refusal means that another window or the main process has written. */
  mostAttempts: number
}

const versionWriter: NoteWriter = {
  async write(path, text, { version }) {
    const answer = await requireAppBridge().writeNoteText(path, text, { expected: version })
    return 'version' in answer ? 'written' : answer.current
  },
  // More would take a very busy note.
  mostAttempts: 50,
}

/** Rewrites of one note by one window never refuse each other. */
const inTurn = createKeyedQueues()

/**
 * The one way in which a window changes a note that is there, open or not. What editors hold is saved before, the edit
 * gets the text then on the disk, and the editors take in what became of it, while their users go on typing. Answers the
 * new text, null when the edit left the note alone; fails when something could not be saved.
 */
export const rewriteNote = (path: string, edit: NoteEdit, writer = versionWriter): Promise<string | null> =>
  finishBeforeLeaving(inTurn.run(path, () => rewriteNow(path, edit, writer)))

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
