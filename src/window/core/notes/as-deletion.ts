import { pathBaseName, stripLockedSuffix } from '#shared/paths/index.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { asFileAct } from '../workspace/user-acts.ts'

const SETTINGS = { label: 'Open Settings', onPress: () => uiController.requestSettings('files') }

/**
 * Must be around each deletion of a file by the user: Ctrl+Z then says where it is, and leaves the open note alone. Many
 * disks have no trash, such as a second one whose top folder is not the user's. Nor have most servers.
 */
export async function asDeletion(path: string, deletion: Promise<boolean>): Promise<boolean> {
  const hasTrash = settingsStore.getState().getSetting('files.trashInsteadOfDelete')
  const isDone = await asFileAct(deletion, async () => {
    throw new Error(`"${stripLockedSuffix(pathBaseName(path))}" ${hasTrash ? 'is in the trash' : 'is gone for good'}.`)
  })
  if (!isDone && hasTrash)
    uiController.showToast('To delete from a disk without a trash, switch off "Move to Trash"', 'info', SETTINGS)
  return isDone
}
