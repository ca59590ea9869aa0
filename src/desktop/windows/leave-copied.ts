import { setTimeout as delay } from 'node:timers/promises'
import type { XDisplay } from './x-display.ts'
import { askSelection } from './x-selection.ts'

/** The lower bits of a window's number; the others tell which program it belongs to. */
const ownBits = 0x1fffff
/** The display may be gone already. */
const patience = 1500

/**
 * What was copied goes with the program that it was copied from, unless the desktop's clipboard manager takes it over.
 * The browser doesn't ask it to.
 */
export async function leaveCopied(display: XDisplay, windows: number[]): Promise<void> {
  const { X, atoms } = display
  const ownerOf = (selection: number) =>
    new Promise<number>((resolve) => X.GetSelectionOwner(selection, (error, owner) => resolve(error ? 0 : owner)))
  const ask = async () => {
    const [owner, manager] = await Promise.all([ownerOf(atoms.CLIPBOARD), ownerOf(atoms.CLIPBOARD_MANAGER)])
    const isFromBrowser = owner && windows.some((window) => (window | ownBits) === (owner | ownBits))
    if (!manager || !isFromBrowser) return
    await askSelection(display, atoms.CLIPBOARD_MANAGER, atoms.SAVE_TARGETS, async () => {})
  }
  await Promise.race([ask(), delay(patience, undefined, { ref: false })])
}
