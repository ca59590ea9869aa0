export { registerRuntimeBridge } from './channels.ts'
export { moveNamedPaths } from './named-paths.ts'
