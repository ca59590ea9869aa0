export { getFileWatcherPort } from './file-watcher-port.ts'
export { fileWatcher } from './file-watcher.ts'
export { refreshBus } from './refresh-bus.ts'
export { NO_VAULT, vaultInSync, vaultController, vaultPreferencesAccessor, vaultSwitch } from './vault-controller.ts'
export { isLockedAsset, protectedFileDrawnFrom } from './protected-pictures.ts'
export { showPicture } from './show-picture.ts'
export { vaultFileEvents } from './vault-file-events.ts'

export { type VaultPreferencesAccessor } from './vault-preferences-service.ts'
