import { editNoteText, type NoteEdit } from '#shared/notes/index.ts'
import { requireAppBridge } from '../runtime/bridge.ts'

/** Each refusal means that another window or the main process has written, so more would take a very busy note. */
const MOST_ATTEMPTS = 50

let lastRewrite: Promise<unknown> = Promise.resolve()

/**
 * The one way in which a window changes a note that is there, open or not. What editors hold is saved before, the edit
 * gets the text then on the disk, and the editors take in what became of it, while their users go on typing. Answers the
 * new text, null when the edit left the note alone; fails when something could not be saved.
 */
export function rewriteNote(path: string, edit: NoteEdit): Promise<string | null> {
  // In turn, so that those of one window never refuse each other.
  const rewrite = lastRewrite.then(() => rewriteNow(path, edit))
  lastRewrite = rewrite.catch(() => {})
  return rewrite
}

async function rewriteNow(path: string, edit: NoteEdit): Promise<string | null> {
  const { readNoteText, writeNoteText } = requireAppBridge()
  let current = await readNoteText(path, { settled: true })
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const { text, written } = editNoteText(current, edit)
    if (written === null) return text
    const answer = await writeNoteText(path, written, { expected: current!.version })
    if ('version' in answer) return text
    current = answer.current
  }
  throw new Error('The note kept changing. Try again.')
}
