import { isKanbanBoardPath } from '#shared/markdown/index.ts'
import { pathOnDisk } from '../note-files/new-files.ts'
import { rewriteNote } from '../note-files/rewrite-note.ts'
import { appStore } from '../workspace/app-store.ts'
import { isUnlocked } from '../workspace/is-unlocked.ts'
import { uiController } from '../workspace/ui-controller.ts'

export const tellOfLostWords = (words: string): void =>
  uiController.showToast(`Could not add to the note: ${words}`, 'error')

/**
 * Adds what the user has typed for a note, who then went elsewhere before any page for it was there. Locked notes and boards
 * take no words.
 */
export async function addLeftWords(given: string, words: string): Promise<void> {
  if (!words.trim() || !isUnlocked(given) || isKanbanBoardPath(given)) return
  try {
    const path = await pathOnDisk(given)
    const text = await rewriteNote(path, (old) => old + (old && !old.endsWith('\n') ? '\n' : '') + words)
    if (text !== null) appStore.getState().updateNoteContent(path, text)
  } catch (error) {
    console.error('[notes] What was typed for a note could not be saved:', error)
    tellOfLostWords(words)
  }
}
