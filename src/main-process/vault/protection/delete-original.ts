import { createLocalFileSystem, type PathFiles, withLockedFileAccess } from '../files/index.ts'
import type { ChangingFiles, PathMove, ProtectionFiles } from './types.ts'

const unlocked = createLocalFileSystem()

/**
 * A file gives way to its sealed or opened copy in one step under its lock. So no save falls between the last look and
 * the deletion, and the watcher can't find it gone, and remove its pins and attachments, before they have moved.
 */
export const withDeleteOriginal = <Files extends ProtectionFiles>(
  files: Files,
  follow: (move: PathMove, key?: Uint8Array) => Promise<void>,
  unfinished: PathFiles,
): Files & ChangingFiles => ({
  ...files,
  unfinished,
  deleteOriginal: (move: PathMove, changeToken?: string, key?: Uint8Array) =>
    withLockedFileAccess([move.from], async () => {
      // Gone already, it has only to be followed.
      if (await unlocked.exists(move.from)) {
        if (changeToken && (await unlocked.stat(move.from)).changeToken !== changeToken) return false
        await unlocked.deleteFile(move.from)
      }
      // The copy is the only one now: nobody may take this for a failure and remove it.
      await follow(move, key).catch((error) => console.error('[protected-files] the index did not follow:', error))
      return true
    }),
})
