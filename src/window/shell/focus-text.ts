import { activePath } from './active-note.ts'
import { openNote } from './note-actions.ts'

/** Puts the cursor back into the note. */
export const focusText = () => document.querySelector<HTMLElement>('.page [contenteditable="true"]')?.focus()

/** Opens a note to write in it; a view takes the focus only when no field or list holds it. */
export function openToWrite(path: string, beside = false, source?: string) {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  const isOpen = activePath() === path
  openNote(path, beside && !isOpen, source)
  if (isOpen) focusText()
}
