export { registerAttachmentHandlers } from './channels.ts'
