import { notesController } from '#core/notes/index.ts'
import { featureService } from '#core/registry/feature-services.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { createStore } from 'zustand'
import type { LinkPlace } from '../extensions/links-and-menus/index.ts'
import type { NoteSession } from '../session/note-session.ts'

/** Where the last link led, until its note is shown and scrolled there. */
export const awaitedPlace = createStore<{ place: LinkPlace | null }>(() => ({ place: null }))

export function openPlace(place: LinkPlace, newTab = false): void {
  notesController.open(place.path, newTab, 'wikilink')
  awaitedPlace.setState({ place: place.anchor ? place : null })
}

/** The note is saved first, so that the next one can't take its place while its text is only here. */
export async function openLinkedNote(session: NoteSession | null, place: LinkPlace, newTab = false): Promise<void> {
  // The click has to be over before the editor changes.
  await Promise.resolve()
  if (session && !(await session.save('step'))) {
    return uiController.showToast('Could not save this note, so the link was not opened', 'error')
  }
  openPlace(place, newTab)
}

export async function createAndOpenNote(title: string): Promise<void> {
  const { vaultPath } = appStore.getState()
  if (!vaultPath) return
  try {
    const request = {
      vaultPath,
      title,
      content: '',
      isQuickCapture: true,
      defaultLocation: 'root',
      open: true,
      source: 'wikilink',
    } as const
    const made = await notesController.create(request)
    if (!made.success) uiController.showToast(made.error ?? 'Could not create the note', 'error')
    else if (made.path) await featureService('folder-templates')?.fill(made.path)
  } catch (error) {
    console.error('[Editor] Error creating note:', error)
  }
}
