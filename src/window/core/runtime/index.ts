export { findAppBridge, requireAppBridge } from './bridge.ts'

export { createRuntimeDatabase, type RuntimeDatabase } from './database.ts'
export { type FsDriver } from './files.ts'
export { getRuntimeAdapters } from './adapters.ts'
export { INBOX_CAPTURE_CHANGED_EVENT, notifyInboxCapturesChanged } from './inbox-captures.ts'

export { getRuntimeVaultDir, setRuntimeVaultDir } from './vault-dir.ts'
export { createVaultFsDriver } from './vault-fs-driver.ts'
export { loadPreference, persistPreference } from './preferences.ts'
