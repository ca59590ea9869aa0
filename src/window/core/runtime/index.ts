export { findAppBridge, requireAppBridge } from './bridge.ts'
export { createRuntimeCrypto, type RuntimeCrypto } from './crypto.ts'
export { createRuntimeDatabase, type BatchStatement, type RuntimeDatabase } from './database.ts'
export { createFsDriver, type FsDriver } from './files.ts'
export {
  createRuntimeContext,
  getRuntime,
  type RuntimeAdapters,
  type RuntimeContext,
  type TaskMutation,
} from './runtime-context.ts'
export { shell } from './shell.ts'
export { getRuntimeVaultDir, setRuntimeVaultDir } from './vault-dir.ts'
export { createVaultFsDriver, type MutationHooks } from './vault-fs-driver.ts'
export { loadPreference, loadPreferences, persistPreference } from './preferences.ts'
