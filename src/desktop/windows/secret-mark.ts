import type { XDisplay } from './x-display.ts'
import { askSelection } from './x-selection.ts'

/** Whether the copied text carries the mark by which password managers ask that nobody stores it. */
export async function isMarkedSecret(display: XDisplay): Promise<boolean> {
  const { atoms, numbers } = display
  const forms = await askSelection(display, atoms.CLIPBOARD, atoms.TARGETS, (window) => numbers(window, atoms.TARGETS))
  // Of a program that is too busy to answer, nothing is known yet.
  return !forms || forms.includes(atoms['x-kde-passwordManagerHint'])
}
