export { registerRuntimeBridge } from './channels.ts'
export { renameInVault } from './rename.ts'
