export { registerFindInFilesHandlers } from './channels.ts'
