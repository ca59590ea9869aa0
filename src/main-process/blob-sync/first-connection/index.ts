export { AtomicInitialUploadError } from './atomic-upload-plan.ts'
export { LAST_CONNECTION_COMPLETION_KEY } from './completion-store.ts'
export { registerConnectionChannels } from './connection-channels.ts'
export { createConnectionControl, type ConnectionControl } from './connection-control.ts'
export { runFirstSync } from './run-first-sync.ts'
export { validateRunConnection } from './run-connection.ts'

export { createConnectionSetupStore, type ConnectionSetupStore } from './setup-store.ts'
