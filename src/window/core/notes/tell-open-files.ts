import { isLockedFilePath, noteBaseName } from '#shared/paths/index.ts'
import { uiController } from '../workspace/ui-controller.ts'

/** Files that are added to a protected note are stored as they are, which nobody would expect. */
export function tellOfOpenFiles(notePath: string | null | undefined, added = ''): void {
  if (notePath && isLockedFilePath(notePath) && !isLockedFilePath(added))
    uiController.showToast('The password protects this note, but not the files that you add to it', 'warning')
}

/** Who starts something in a protected note may expect that it is protected, too. */
export function tellOfOpenItem(kind: 'note' | 'drawing', path: string, startedIn: string | null): void {
  if (startedIn && isLockedFilePath(startedIn) && !isLockedFilePath(path))
    uiController.showToast(`This new ${kind} is not in a protected folder: it can be read without a password`, 'info')
}

/** Notes that leave a protected folder are decrypted, which the move itself doesn't show. */
export function tellOfLostProtection(moves: readonly { from: string; to: string }[]): void {
  const open = moves.filter(({ from, to }) => isLockedFilePath(from) && !isLockedFilePath(to))
  const [first] = open
  if (!first) return
  const what = open.length === 1 ? `"${noteBaseName(first.to)}" is` : `${open.length} files are`
  uiController.showToast(`${what} no longer protected, and can be read without a password`, 'warning')
}
