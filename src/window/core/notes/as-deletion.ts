import { pathBaseName, stripLockedSuffix } from '#shared/paths/index.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { asFileAct } from '../workspace/user-acts.ts'

/** Must be around each deletion of a file by the user: Ctrl+Z then says where it is, and leaves the open note alone. */
export function asDeletion(path: string, deletion: Promise<boolean>): Promise<boolean> {
  const place = settingsStore.getState().getSetting('files.trashInsteadOfDelete')
    ? 'is in the trash'
    : 'is gone for good'
  return asFileAct(deletion, async () => {
    throw new Error(`"${stripLockedSuffix(pathBaseName(path))}" ${place}.`)
  })
}
