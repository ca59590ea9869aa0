import { openNote } from '#core/services/notes-controller.ts'
import { useWorkspace } from '#core/stores/workspace-store.ts'

/** Puts the cursor back into the note. */
export const focusText = () => document.querySelector<HTMLElement>('.page [contenteditable="true"]')?.focus()

/** Opens a note to write in it; a view takes the focus only when no field or list holds it. */
export function openToWrite(path: string, beside = false) {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  if (useWorkspace.getState().tabs.active === path) focusText()
  else openNote(path, beside)
}
