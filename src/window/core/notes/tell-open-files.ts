import { isLockedFilePath, noteBaseName, pathBaseName, pathDirName } from '#shared/paths/index.ts'
import { findProtectedFolder } from '../note-files/note-paths.ts'
import { sendWindowEvent } from '../registry/window-events.ts'
import { getRuntimeAdapters } from '../runtime/index.ts'
import { appStore } from '../workspace/app-store.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { protectedFilesService } from './protected-files-service.ts'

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

/**
 * Another device has protected a note in which somebody was writing here. Only the new words are left, at this path. In a
 * protected folder they can be read until its password is entered. `note` is what the user sees of the note, if it is open.
 */
export async function tellOfNewWords(path: string, note: string | null): Promise<void> {
  const { vaultPath } = appStore.getState()
  const { fs } = getRuntimeAdapters()
  const folder = vaultPath && (await findProtectedFolder(fs, vaultPath, pathDirName(path)).catch(() => null))
  const isReadable = folder && !isLockedFilePath(path) && !protectedFilesService.isUnlocked(folder)
  if (!isReadable) {
    if (note)
      uiController.showToast(`${note} was protected on another device. Only your new words are still shown.`, 'info')
    return
  }
  const text = note
    ? `${note} was protected on another device. Unlock its folder to protect your new words, too.`
    : `Some files in "${pathBaseName(folder)}" can be read without the password until you unlock it.`
  const unlock = { label: 'Unlock', onPress: () => sendWindowEvent('yorv:open-protected-item', { path: folder }) }
  uiController.showToast(text, 'warning', unlock)
}
