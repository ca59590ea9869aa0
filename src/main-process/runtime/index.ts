export { registerRuntimeBridge } from './channels.ts'
export { moveNamedPaths } from './named-paths.ts'
export { canBeVault } from './vault-choice.ts'
