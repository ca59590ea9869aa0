import type { LifecycleOverride } from '../note-files/index.ts'
import { uiController } from '../workspace/index.ts'
import { notesController } from './notes-controller.ts'

/** Moves the note there as the user asked, and tells if that failed: on a full disk, for instance. */
export async function chooseBucket(path: string, bucket: LifecycleOverride): Promise<void> {
  try {
    if (await notesController.moveToBucket(path, bucket)) return
  } catch (error) {
    console.error('[notes] move to another bucket failed:', error)
  }
  uiController.showToast('The note could not be moved', 'error')
}
