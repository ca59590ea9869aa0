import { registerFileWatcherHandlers } from './channels.ts'
import type { Context } from './context.ts'
import { createSyncWriteMarks } from './sync-write-marks.ts'
import { createVaultWatcher } from './vault-watcher.ts'

export function createWatcherSubject(context: Context) {
  const marks = createSyncWriteMarks()
  const watcher = createVaultWatcher({ ...context, ...marks })
  const firstListing = new Promise<void>((onListed) => {
    registerFileWatcherHandlers({ ...context, watcher, onListed })
  })
  return {
    markSyncWrite: marks.markSyncWrite,
    nameCheck: watcher.nameCheck,
    /** Resolves once the index contains what was changed in the vault while the program was off. */
    async untilCaughtUp(): Promise<void> {
      await firstListing
      await context.indexing.untilNotesIndexed()
    },
    stop: { 'file watcher': watcher.stopWatching },
  }
}
