import { isLockedFilePath } from '#shared/paths/index.ts'
import { uiController } from '../workspace/ui-controller.ts'

/** Files that are added to a protected note are stored as they are, which nobody would expect. */
export function tellOfOpenFiles(notePath: string | null | undefined, added = ''): void {
  if (notePath && isLockedFilePath(notePath) && !isLockedFilePath(added))
    uiController.showToast('The password protects this note, but not the files that you add to it', 'warning')
}
