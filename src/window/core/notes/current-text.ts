import { openEditorRegistry } from '../note-files/index.ts'
import { uiController } from '../workspace/index.ts'
import { notesController } from './notes-controller.ts'

/** What was typed a moment ago belongs to the note. */
export const saveTypedText = (path: string): Promise<void> =>
  openEditorRegistry
    .flush(path)
    .catch(() => uiController.showToast('The latest changes could not be saved and are left out', 'error'))

export async function readCurrentText(path: string): Promise<string | null> {
  await saveTypedText(path)
  return notesController.read(path)
}
