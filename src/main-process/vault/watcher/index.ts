export { registerFileWatcherHandlers } from './channels.ts'
export { createVaultWatcher } from './vault-watcher.ts'
