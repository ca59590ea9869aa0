export { registerRuntimeBridge } from './channels.ts'
