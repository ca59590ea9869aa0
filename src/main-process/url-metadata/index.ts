export { registerUrlMetadataHandler } from './channels.ts'
