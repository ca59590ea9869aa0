export { registerFileWatcherHandlers } from './channels.ts'
export { createVaultWatcher, type VaultWatcher } from './vault-watcher.ts'
