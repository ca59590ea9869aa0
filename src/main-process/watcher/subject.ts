import { registerFileWatcherHandlers } from './channels.ts'
import type { Context } from './context.ts'
import { createSyncWriteMarks } from './sync-write-marks.ts'
import { createVaultWatcher } from './vault-watcher.ts'

export function createWatcherSubject(context: Context) {
  const marks = createSyncWriteMarks()
  const watcher = createVaultWatcher({ ...context, ...marks })
  registerFileWatcherHandlers({ ...context, watcher })
  return { markSyncWrite: marks.markSyncWrite, stop: { 'file watcher': watcher.stopWatching } }
}
