import { followLeftWords } from '../focus/typed-ahead.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { followUser } from './follow-user.ts'
import { isText } from './focus-text.ts'
import { notesController } from './notes-controller.ts'

/** The user has typed these words for the note, and went elsewhere before it was there. */
async function addLeftWords(path: string, words: string): Promise<void> {
  if (!words.trim() || !isText(path)) return
  try {
    await notesController.rewrite(path, (text) => text + (text && !text.endsWith('\n') ? '\n' : '') + words)
  } catch (error) {
    console.error('[notes] What was typed for a new note could not be saved:', error)
    uiController.showToast(`Could not add to the new note: ${words}`, 'error')
  }
}

/**
 * For what is looked for or made before it opens, as on a slow disk: call this first, and later the returned function
 * instead of `open`. If the user has gone elsewhere by then, nothing opens over what they do there.
 */
export function openLater<Given extends unknown[]>(
  open: (path: string, ...given: Given) => void,
): (path: string, ...given: Given) => void {
  const hasUserLeft = followUser()
  const leftWords = followLeftWords()
  return (path, ...given) => {
    if (hasUserLeft()) void addLeftWords(path, leftWords())
    else open(path, ...given)
  }
}
