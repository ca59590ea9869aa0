import { isAtOrBelow, pathDirName } from '#shared/paths/index.ts'
import type { FsDriver } from '../runtime/files.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { focusedPath } from '../workspace/active-note.ts'

/** The folder that the settings name for new notes. Null means the inbox if there is one, and else the vault itself. */
export async function newNoteFolder(fs: FsDriver, vaultPath: string): Promise<string | null> {
  const location = settingsStore.getState().getSetting('files.defaultLocation')
  if (location === 'inbox') {
    const inbox = `${vaultPath}/Inbox`
    // If it can't be made, neither can the note, and that is reported.
    await fs.mkdir(inbox).catch(() => {})
    return inbox
  }
  const current = location === 'current' && focusedPath()
  // A note from elsewhere may be open.
  return current && isAtOrBelow(current, vaultPath) ? pathDirName(current) : null
}
