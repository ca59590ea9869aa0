export { getFileWatcherPort, type FileWatcherPort } from './file-watcher-port.ts'
export { fileWatcher } from './file-watcher.ts'
export { createRefreshBus, refreshBus, type RefreshHandler } from './refresh-bus.ts'
export {
  createVaultController,
  vaultInSync,
  vaultController,
  vaultPreferencesAccessor,
  vaultSwitch,
  type VaultController,
} from './vault-controller.ts'
export { showPicture } from './show-picture.ts'
export { createVaultFileEvents, vaultFileEvents, vaultIndexAdapter } from './vault-file-events.ts'
export { getVaultPort, vaultOperations, type VaultPort } from './vault-port.ts'
export { VaultPreferencesService, type VaultPreferencesAccessor } from './vault-preferences-service.ts'
