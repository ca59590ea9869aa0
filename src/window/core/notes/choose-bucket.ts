import { noteLifecycleBucket } from '../note-files/lifecycle-buckets.ts'
import type { LifecycleOverride } from '../note-files/index.ts'
import { fileAt } from '../note-files/known-files.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { appStore, asFileAct, findNote, uiController } from '../workspace/index.ts'
import { notesController } from './notes-controller.ts'

/** Moves the note there as the user asked, and tells if that failed: on a full disk, for instance. */
export async function chooseBucket(path: string, bucket: LifecycleOverride): Promise<void> {
  const file = fileAt(path)
  const note = findNote(appStore.getState().notes, path)
  const idleAfter = settingsStore.getState().getSetting('files.lifecycleThresholdDays') || undefined
  const old = note ? noteLifecycleBucket(note, idleAfter) : bucket
  async function moveTo(next: LifecycleOverride): Promise<string> {
    if (!(await notesController.moveToBucket(file.path, next))) throw new Error('The note is not in the index yet')
    return `Moved to ${next}`
  }
  try {
    const moving = moveTo(bucket).then(() => true)
    await asFileAct(moving, (way) => moveTo(way === 'undo' ? old : bucket))
  } catch (error) {
    console.error('[notes] move to another bucket failed:', error)
    uiController.showToast('The note could not be moved', 'error')
  }
}
