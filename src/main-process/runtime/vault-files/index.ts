export { registerVaultFileHandlers } from './channels.ts'
