import type { XDisplay } from './x-display.ts'
import { askSelection } from './x-selection.ts'

/** Whether the copied text has the mark with which password managers ask other programs not to store it. */
export async function isMarkedSecret(display: XDisplay): Promise<boolean> {
  const { atoms, numbers } = display
  const forms = await askSelection(display, atoms.CLIPBOARD, atoms.TARGETS, (window) => numbers(window, atoms.TARGETS))
  // A program that is too busy to answer may have copied a secret.
  return !forms || forms.includes(atoms['x-kde-passwordManagerHint'])
}
